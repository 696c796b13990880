// Text between the engine, which has it as UTF-8, and platforms that have it as
// UTF-16. What is no valid text becomes U+FFFD.

#ifndef DESKTOP_WIN_APPLICATION_UTF16_H_
#define DESKTOP_WIN_APPLICATION_UTF16_H_

#include <string>

std::u16string FromUtf8(const std::string& utf8);
std::string ToUtf8(const std::u16string& string);

// Two hexadecimal digits for each byte, four for each UTF-16 unit.
std::string ToHex(const std::string& bytes);
std::u16string ToHex(const std::u16string& string);

#endif  // DESKTOP_WIN_APPLICATION_UTF16_H_
