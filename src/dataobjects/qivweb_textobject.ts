/*
 * Holds one string as a data object and moves it between memory, files and the processing library.
 * Files ending in csv or txt carry the bare string, others a JSON document built from the
 * dictionary methods. Loading and saving put the same question to the file's name, so they agree
 * on the form. The library receives and returns the string itself instead of the address of a
 * block.
 */
import * as genericio from "../core/qiv_genericio.js";
import type { FileHandle } from "../core/qiv_genericio.js";
import * as util from "../core/qiv_util.js";
import type { ComparisonResult, JsonRecord, LibraryModule } from "../core/types.js";
import { expectContent } from "./filecontent.js";
import { QivWebDataObject, type DataObjectType } from "./qivweb_dataobject.js";

function isPlainText(file: FileHandle): boolean {
  return ["csv", "txt"].includes(util.fileExtension(genericio.getFixedLoadFileName(file)));
}

/** A text, such as the report of a processing module. */
export class QivWebTextObject extends QivWebDataObject {
  override jsonformatname = "QivText";
  override extension = ".qivtxt";
  /** @public */
  legacyextension = "txt";

  constructor(public data = "") {
    super();
  }

  override getObjectType(): DataObjectType {
    return "text";
  }

  override getDescription(): string {
    return `Text: ${this.data.length}`;
  }

  override computeHash(): string {
    return util.SHA256(this.data);
  }

  override getMemorySize(): number {
    return this.data.length + 2;
  }

  override async load(file: FileHandle): Promise<string> {
    const { data, filename } = await genericio.read(file);
    // A plain file is accepted whatever it holds, while a document has to parse.
    if (isPlainText(filename)) this.data = data;
    else expectContent(filename, "text object", () => this.parseFromJSON(data));
    // Set after the content is read, so a document that makes the parser throw leaves the former
    // name in place.
    this.setFilename(filename);
    console.log(`++++\t loaded text from ${filename}, ${this.data.length}`);
    return `loaded text from ${filename}`;
  }

  override async save(file: FileHandle): Promise<string> {
    const status = await genericio.write(
      file,
      isPlainText(file) ? this.data : this.serializeToJSON(),
    );
    console.log("++++\t saved text in", file);
    return status;
  }

  override serializeToDictionary(): JsonRecord {
    return { ...super.serializeToDictionary(), text: this.data };
  }

  override parseFromDictionary(record: JsonRecord): boolean {
    // Checked before any assignment, so a record without a text leaves this object as it was.
    if (typeof record.text !== "string") return false;
    this.data = record.text;
    return super.parseFromDictionary(record);
  }

  /** The text itself, as the processing library takes it. */
  override serializeWasm(): string {
    return this.data;
  }

  override deserializeWasm(library: LibraryModule | null, text: unknown): number {
    // Anything but a string empties the text instead of keeping the former one, and the result is
    // then 0.
    this.data = library && typeof text === "string" ? text : "";
    if (typeof text === "string") return 1;
    console.log("Bad String", text);
    return 0;
  }

  /** Whether two texts are equal, apart from white space at their ends. */
  override compareWithOther(other: unknown): ComparisonResult {
    if (!(other instanceof QivWebTextObject)) {
      console.log("different constructors");
      return { testresult: false };
    }
    console.log("....\t comparing strings:", this.data.length, other.data.length);
    // Trimming makes new strings, so both objects keep their white space.
    return { testresult: this.data.trim() === other.data.trim() };
  }

  /** @public */
  setText(text = ""): void {
    this.data = text;
  }

  getText(): string {
    return this.data;
  }
}
