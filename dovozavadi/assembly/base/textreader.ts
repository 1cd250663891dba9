const LINE_FEED: u8 = 10;
const BLANK: u8 = 32;

/**
 * Reads a text line by line and field by field. Fields stand
 * between blanks; white space at the end of a line counts for nothing.
 */
export class TextReader {
  private at: usize;
  /** Where the current line ends, and where the text does. */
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

  /** Whether the current line, without the blanks around it, is this. */
  lineIs(text: string): bool {
    this.skipBlanks();
    if (this.lineEnd - this.at !== text.length) return false;
    for (let n = 0; n < text.length; n++) {
      if (load<u8>(this.at + n) !== text.charCodeAt(n)) return false;
    }
    return true;
  }

  /** Goes behind a mark in the current line; fails when the line has none. */
  skipTo(mark: string): void {
    const code = mark.charCodeAt(0);
    while (this.at < this.lineEnd && load<u8>(this.at) !== code) this.at++;
    if (this.at === this.lineEnd) throw new Error(`A line has no "${mark}".`);
    this.at++;
  }

  /** Fails when the current line goes on. */
  expectLineEnd(): void {
    this.skipBlanks();
    if (this.at < this.lineEnd) throw new Error("A line has too many fields.");
  }

  whole(): i32 {
    const value = this.number();
    if (value !== Math.floor(value) || Math.abs(value) > 2147483647) {
      throw new Error("A count is no whole number.");
    }
    return <i32>value;
  }

  /** The next field of the current line; fails when it is no decimal number. */
  number(): f64 {
    this.skipBlanks();
    const start = this.at;
    while (this.at < this.lineEnd && load<u8>(this.at) !== BLANK) this.at++;
    const value = parseFloat(String.UTF8.decodeUnsafe(start, this.at - start));
    if (!isFinite(value)) throw new Error("A field is no number.");
    return value;
  }

  private skipBlanks(): void {
    while (this.at < this.lineEnd && load<u8>(this.at) === BLANK) this.at++;
  }
}
