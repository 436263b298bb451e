// Texts: UTF-8, letter case, trimming, splitting and filling templates.
//
// Functions named ascii_… touch only A-Z and a-z; the others follow Unicode.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

std::string lower(std::string_view text);
std::string upper(std::string_view text);
std::string ascii_lower(std::string_view text);
std::string ascii_upper(std::string_view text);
bool ascii_iequals(std::string_view a, std::string_view b);

/// Without the white space (as Unicode defines it) around it.
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
/// Without space, tab, line feed, form feed and carriage return around it.
std::string_view ascii_trim(std::string_view text);

bool contains(std::string_view text, std::string_view part);
std::string replace_all(std::string_view text, std::string_view from, std::string_view to);
/// Splits at every separator: "a,,b" gives three pieces, "" gives one.
std::vector<std::string> split(std::string_view text, std::string_view separator);
/// Splits at runs of Unicode white space; no piece is empty.
std::vector<std::string> split_words(std::string_view text);
/// Lines without their "\n" or "\r\n"; a last empty line doesn't count.
std::vector<std::string> split_lines(std::string_view text);
std::string join(const std::vector<std::string>& pieces, std::string_view separator);

/// Puts the values into the "{}" holes of `pattern`, from left to right and in
/// one pass, so a value that holds "{}" stays as it is. Other braces are plain
/// text, and so are holes without a value.
std::string fill(std::string_view pattern, std::initializer_list<std::string_view> values);
/// Replaces each name by its value wherever it stands, in one pass over
/// `pattern`: a value is never searched for names. The longest name wins.
std::string fill_names(std::string_view pattern,
                       std::initializer_list<std::pair<std::string_view, std::string_view>> values);

void append_utf8(std::string& out, char32_t code);
/// Bytes of the valid UTF-8 sequence that starts at `at`, or 0.
std::size_t utf8_sequence_length(std::string_view text, std::size_t at);
bool is_utf8(std::string_view bytes);
/// Every invalid byte becomes U+FFFD.
std::string to_utf8(std::string_view bytes);
std::u32string code_points(std::string_view text);
std::string from_code_points(std::u32string_view codes);
std::size_t char_count(std::string_view text);
/// The first `count` characters (code points).
std::string first_chars(std::string_view text, std::size_t count);
