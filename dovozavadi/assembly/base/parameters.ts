import { FLOAT32, FLOAT64, INT16, INT32, INT8, UINT16, UINT32, UINT8 } from "./elements";
import { readText } from "./text";

/**
 * The parameters of a call, read from a flat JSON record. The default is used when a key is
 * missing, null, or of another kind than was asked for. Numbers and booleans may also come as texts
 * ("3", "true"). Records and lists inside others count as null.
 */
export class Parameters {
  private readonly keys: string[] = [];
  /** The values of each key: one, or all of a list. Texts have lost their quotes. */
  private readonly values: string[][] = [];
  private readonly text: string;
  private at: i32 = 0;

  constructor(json: usize) {
    this.text = readText(json);
    if (this.peek() !== 0) this.readRecord();
  }

  private readRecord(): void {
    this.expect(123 /* { */);
    while (this.peek() !== 125 /* } */) {
      this.keys.push(this.quoted());
      this.expect(58 /* : */);
      this.values.push(this.valueOrList());
      if (this.peek() !== 125) this.expect(44 /* , */);
    }
  }

  has(key: string): bool {
    return this.keys.includes(key);
  }

  number(key: string, otherwise: f64): f64 {
    return toNumber(this.find(key, 0), otherwise);
  }

  /** A whole number; others are rounded towards zero. */
  integer(key: string, otherwise: i32): i32 {
    const value = this.number(key, otherwise);
    return Math.abs(value) < 2147483648 ? <i32>value : otherwise;
  }

  boolean(key: string, otherwise: bool): bool {
    const value = this.find(key, 0);
    if (value === "true" || value === "1") return true;
    if (value === "false" || value === "0") return false;
    return otherwise;
  }

  string(key: string, otherwise: string): string {
    const value = this.find(key, 0);
    return value === "null" ? otherwise : value;
  }

  /** Element `index` of a list. A single number counts for every index. */
  element(key: string, index: i32, otherwise: f64): f64 {
    return toNumber(this.find(key, index), otherwise);
  }

  /** The element type that a key names. Without the key, or with -1, it is `own`. */
  type(key: string, own: u32): u32 {
    const name = this.string(key, "-1");
    if (name === "-1") return own;
    if (name === "uchar") return UINT8;
    if (name === "short" || name === "sshort") return INT16;
    if (name === "int32" || name === "sint") return INT32;
    if (name === "float") return FLOAT32;
    if (name === "double") return FLOAT64;
    if (name === "schar") return INT8;
    if (name === "ushort") return UINT16;
    if (name === "uint") return UINT32;
    throw new Error("Unknown data type: " + name);
  }

  private find(key: string, index: i32): string {
    const place = this.keys.indexOf(key);
    if (place < 0) return "null";
    const values = this.values[place];
    if (values.length === 1) return values[0];
    return index < values.length ? values[index] : "null";
  }

  /** The next character that is not white space. It stays unread. 0 at the end. */
  private peek(): i32 {
    while (this.at < this.text.length) {
      const code = this.text.charCodeAt(this.at);
      if (code > 32) return code;
      this.at++;
    }
    return 0;
  }

  private expect(code: i32): void {
    if (this.peek() !== code) throw new Error("The parameters are not a flat JSON record.");
    this.at++;
  }

  private quoted(): string {
    this.expect(34 /* " */);
    let result = "";
    let start = this.at;
    while (this.at < this.text.length) {
      const code = this.text.charCodeAt(this.at);
      if (code === 34) return result + this.text.substring(start, this.at++);
      if (code === 92 /* \ */) {
        result += this.text.substring(start, this.at) + this.escaped();
        start = this.at;
      } else {
        this.at++;
      }
    }
    throw new Error("A text in the parameters has no end.");
  }

  private escaped(): string {
    const letter = this.text.charAt(this.at + 1);
    this.at += 2;
    if (letter === "n") return "\n";
    if (letter === "t") return "\t";
    if (letter === "r") return "\r";
    if (letter === "b") return "\b";
    if (letter === "f") return "\f";
    if (letter !== "u") return letter;
    const code = <i32>parseInt(this.text.substring(this.at, this.at + 4), 16);
    this.at += 4;
    return String.fromCharCode(code);
  }

  private valueOrList(): string[] {
    const values: string[] = [];
    if (this.peek() !== 91 /* [ */) {
      values.push(this.value());
      return values;
    }
    this.at++;
    while (this.peek() !== 93 /* ] */) {
      values.push(this.value());
      if (this.peek() !== 93) this.expect(44);
    }
    this.at++;
    return values;
  }

  private value(): string {
    const first = this.peek();
    if (first === 34) return this.quoted();
    if (first === 123 || first === 91) {
      this.skipNested();
      return "null";
    }
    const start = this.at;
    while (this.at < this.text.length) {
      const code = this.text.charCodeAt(this.at);
      if (code <= 32 || code === 44 || code === 93 || code === 125) break;
      this.at++;
    }
    return this.text.substring(start, this.at);
  }

  /** Skips a record or a list, with all that it contains. */
  private skipNested(): void {
    let depth = 0;
    do {
      const code = this.peek();
      if (code === 0) throw new Error("A list or record in the parameters has no end.");
      if (code === 34) {
        this.quoted();
        continue;
      }
      if (code === 123 || code === 91) depth++;
      if (code === 125 || code === 93) depth--;
      this.at++;
    } while (depth > 0);
  }
}

function toNumber(value: string, otherwise: f64): f64 {
  const number = parseFloat(value);
  return isFinite(number) ? number : otherwise;
}
