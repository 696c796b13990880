// How a section of a document looks depends on its neighbours: an item is in a
// checklist, a text is the header of a table's column. These functions work
// such values out and set the display fields of the section (in_checklist to
// table_col_width), so that a reader needs no neighbours. They store nothing.
//
//   std::vector<std::string> ids;
//   database.ReadIndex("Section/" + document_id, &ids);
//   DatabaseSectionsResolveDataSource source(&database, ids);
//   for (Section& section : sections) ResolveSection(&section, source);

#ifndef SYNCER_CORE_DATABASE_SECTION_RESOLVER_H_
#define SYNCER_CORE_DATABASE_SECTION_RESOLVER_H_

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}

namespace syncer {

class Database;
class Message;
class Section;

// Sections in the order in which the reader meets them.
class SectionsResolveDataSource {
 public:
  // Null when there is none. It lives as long as the source.
  virtual const Section* LoadSection(const std::string& id) const = 0;

  // The id at a position from 0 up to the count.
  virtual const std::string& SectionIdAt(int index) const = 0;

  // -1 when the order does not have the id.
  virtual int IndexOfSection(const std::string& id) const = 0;

  virtual int SectionCount() const = 0;

 protected:
  ~SectionsResolveDataSource() = default;
};

// The stored sections of a document, in the order given. It reads each section
// once, at its first use, so it is for one pass on one thread.
class DatabaseSectionsResolveDataSource final
    : public SectionsResolveDataSource {
 public:
  DatabaseSectionsResolveDataSource(Database* database,
                                    std::vector<std::string> ids);
  ~DatabaseSectionsResolveDataSource();

  const Section* LoadSection(const std::string& id) const override;
  const std::string& SectionIdAt(int index) const override;
  int IndexOfSection(const std::string& id) const override;
  int SectionCount() const override;

 private:
  Database* const database_;
  const std::vector<std::string> ids_;
  std::map<std::string, int> positions_;
  // Null for those that are not stored.
  mutable std::map<std::string, std::unique_ptr<const Section>> sections_;
};

// The few sections that a message quotes. Borrows them.
class MessageAnnotationSectionsResolveDataSource final
    : public SectionsResolveDataSource {
 public:
  using Sections = google::protobuf::RepeatedPtrField<Section>;

  explicit MessageAnnotationSectionsResolveDataSource(const Sections* sections)
      : sections_(sections) {}

  const Section* LoadSection(const std::string& id) const override;
  const std::string& SectionIdAt(int index) const override;
  int IndexOfSection(const std::string& id) const override;
  int SectionCount() const override;

 private:
  const Sections* const sections_;
};

// Leaves a section that the source does not have as it is.
void ResolveSection(Section* section, const SectionsResolveDataSource& source);

// One section among those stored of its document.
void ResolveDocumentSection(Database* database, Section* section);

// The sections that a message quotes, if it is the last one of its annotation.
void ResolveMessageAnnotationSections(Message* message);

}  // namespace syncer

#endif  // SYNCER_CORE_DATABASE_SECTION_RESOLVER_H_
