import { VECTOR, createBlock } from "./block";
import { UINT16 } from "./elements";
import { allocate, release } from "./memory";

/** Builds a long text piece by piece, without making a string of each number. */
export class TextWriter {
  private room: usize = 1 << 12;
  private length: usize = 0;
  private units: usize = allocate(this.room * 2);

  text(text: string): void {
    const count = <usize>text.length;
    this.makeRoom(count);
    memory.copy(this.units + 2 * this.length, changetype<usize>(text), 2 * count);
    this.length += count;
  }

  /**
   * Writes a number with a fixed number of decimals. Halves are rounded away from zero. A negative
   * number that rounds to zero keeps its sign.
   */
  fixed(value: f64, decimals: i32): void {
    let unit: f64 = 1;
    for (let n = 0; n < decimals; n++) unit *= 10;
    const units = Math.floor(Math.abs(value) * unit + 0.5);
    if (!(units < 9007199254740992)) return this.text(value.toString());
    if (value < 0) this.text("-");
    const whole = Math.floor(units / unit);
    this.digits(<u64>whole, 1);
    if (decimals > 0) this.text(".");
    if (decimals > 0) this.digits(<u64>(units - whole * unit), decimals);
  }

  /** Writes a whole number with at least `least` digits. */
  digits(value: u64, least: i32): void {
    let count = least;
    for (let rest = value / <u64>Math.pow(10, least); rest > 0; rest /= 10) count++;
    this.makeRoom(count);
    for (let place = count - 1; place >= 0; place--) {
      store<u16>(this.units + 2 * (this.length + place), <u16>(48 + (value % 10)));
      value /= 10;
    }
    this.length += count;
  }

  /** The text as the result of an entry; see `textResult`. */
  result(): usize {
    const address = createBlock(VECTOR, UINT16, 0, 2 * this.length);
    memory.copy(address + 16, this.units, 2 * this.length);
    return address;
  }

  private makeRoom(count: usize): void {
    if (this.length + count <= this.room) return;
    const room = max(2 * this.room, this.length + count);
    const units = allocate(2 * room);
    memory.copy(units, this.units, 2 * this.length);
    release(this.units);
    this.units = units;
    this.room = room;
  }
}
