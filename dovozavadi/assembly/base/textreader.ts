const LINE_FEED: u8 = 10;
const BLANK: u8 = 32;
const MINUS: u8 = 45;
const POINT: u8 = 46;

/**
 * Reads a short decimal number without making a string, since long files hold millions of them.
 * Gives NaN for any other text, also for a number with an exponent or many digits. Both parts of the
 * quotient are exact, so the result is the double nearest to the number.
 */
function readPlainNumber(start: usize, end: usize): f64 {
  const isNegative = start < end && load<u8>(start) === MINUS;
  let digits: u64 = 0;
  let unit: f64 = 0;
  let hasDigits = false;
  for (let at = isNegative ? start + 1 : start; at < end; at++) {
    const code = load<u8>(at);
    if (code === POINT && unit === 0) {
      unit = 1;
      continue;
    }
    if (code < 48 || code > 57 || digits > 900000000000000 || unit > 1e21) return NaN;
    digits = 10 * digits + (code - 48);
    unit *= 10;
    hasDigits = true;
  }
  if (!hasDigits) return NaN;
  const value = unit > 0 ? <f64>digits / unit : <f64>digits;
  return isNegative ? -value : value;
}

/**
 * Reads a text line by line and field by field. Blanks separate fields; white space at the end of a
 * line is ignored.
 */
export class TextReader {
  private at: usize;
  /** Where the current line ends, where the next one begins, and where the text ends. */
  private lineEnd: usize = 0;
  private next: usize;
  private readonly end: usize;

  /** The text is UTF-8 and ends with a zero. */
  constructor(address: usize) {
    let end = address;
    while (address !== 0 && load<u8>(end) !== 0) end++;
    this.at = address;
    this.next = address;
    this.end = end;
  }

  /** Goes to the next line; fails when there is none. */
  nextLine(): void {
    if (this.next >= this.end) throw new Error("The text ends too early.");
    this.at = this.next;
    let end = this.at;
    while (end < this.end && load<u8>(end) !== LINE_FEED) end++;
    this.next = end + 1;
    while (end > this.at && load<u8>(end - 1) <= BLANK) end--;
    this.lineEnd = end;
  }

  skipLines(count: i32): void {
    for (let n = 0; n < count; n++) this.nextLine();
  }

  /** Whether the current line holds just this text, apart from blanks around it. */
  lineIs(text: string): bool {
    this.skipBlanks();
    if (this.lineEnd - this.at !== text.length) return false;
    for (let n = 0; n < text.length; n++) {
      if (load<u8>(this.at + n) !== text.charCodeAt(n)) return false;
    }
    return true;
  }

  /** Skips the current line up to and including a mark. Fails when there is no such mark. */
  skipTo(mark: string): void {
    const code = mark.charCodeAt(0);
    while (this.at < this.lineEnd && load<u8>(this.at) !== code) this.at++;
    if (this.at === this.lineEnd) throw new Error(`A line has no "${mark}".`);
    this.at++;
  }

  /** Fails when the current line has more fields. */
  expectLineEnd(): void {
    this.skipBlanks();
    if (this.at < this.lineEnd) throw new Error("A line has too many fields.");
  }

  /**
   * Fails when the rest of the text is too short for so many numbers. Check this before allocating
   * room for them.
   */
  expectNumbers(count: f64): void {
    // Each number takes a digit and a separator.
    if (2 * count > <f64>this.end - <f64>this.next + 1) {
      throw new Error("The text ends too early.");
    }
  }

  whole(): i32 {
    const value = this.number();
    if (value !== Math.floor(value) || Math.abs(value) > 2147483647) {
      throw new Error("A count is not a whole number.");
    }
    return <i32>value;
  }

  /** The next field of the current line. Fails if it is not a decimal number. */
  number(): f64 {
    const value = this.element();
    if (!isFinite(value)) throw new Error("A field is not a number.");
    return value;
  }

  /** The next field as an element of a matrix, which may also be "NaN" or "Infinity". */
  element(): f64 {
    this.skipBlanks();
    const start = this.at;
    while (this.at < this.lineEnd && load<u8>(this.at) !== BLANK) this.at++;
    const plain = readPlainNumber(start, this.at);
    if (!isNaN(plain)) return plain;
    const field = String.UTF8.decodeUnsafe(start, this.at - start);
    const value = parseFloat(field);
    if (isNaN(value) && field !== "NaN") throw new Error("A field is not a number.");
    return value;
  }

  private skipBlanks(): void {
    while (this.at < this.lineEnd && load<u8>(this.at) === BLANK) this.at++;
  }
}
