import { joinBytes } from "@quorvel/core/bytes";
import { hexText } from "@quorvel/core/hexText";
import { textString } from "@quorvel/pdf/library/pdfLibrary";
import { holdsAt, indexOf } from "@quorvel/pdf/objects/syntax/byteSearch";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { pdfDate } from "../../update/pdfDate";
import { SignError } from "./signError";

/** What a signature dictionary says. */
export interface SignatureFacts {
  readonly subFilter: string;
  /** In milliseconds. */
  readonly time: number;
  readonly name: string;
  readonly reason?: string;
  readonly location?: string;
  readonly contactInfo?: string;
  readonly certify?: 1 | 2 | 3;
  /** Which fields nobody may change any more, as a PDF writes it. Other programs look for it here, and not in the field. */
  readonly lock?: string | null;
  /** The reference to what the lock is about. */
  readonly catalog: string;
  /** How many bytes are kept free for the signature. */
  readonly reserved: number;
}

const PLACEHOLDER = "/ByteRange [0 0000000000 0000000000 0000000000]";
const CONTENTS = " /Contents <";

/** The dictionary of a signature that is still to be made. */
export function signatureDictionary(facts: SignatureFacts): Uint8Array {
  const { subFilter, time, name, reason, location, contactInfo, certify, lock, catalog, reserved } = facts;
  const texts = Object.entries({ Name: name, Reason: reason, Location: location, ContactInfo: contactInfo })
    .filter(([, text]) => text)
    .map(([key, text]) => ` /${key} ${textString(text!)}`);
  const rule = (method: string, parameters: string) =>
    `<</Type /SigRef /TransformMethod /${method} /TransformParams <</Type /TransformParams ${parameters} /V /1.2>>>>`;
  const all = [
    ...(certify ? [rule("DocMDP", `/P ${certify}`)] : []),
    ...(lock ? [rule(`FieldMDP /Data ${catalog}`, lock)] : []),
  ];
  const rules = all.length > 0 ? `/Reference [${all.join(" ")}]` : "";
  const dictionary =
    `<</Type /Sig /Filter /Adobe.PPKLite /SubFilter /${subFilter} ${PLACEHOLDER}${CONTENTS}${"0".repeat(2 * reserved)}>` +
    ` /M (${pdfDate(time)})${texts.join("")}${rules} /Prop_Build <</App <</Name /Quorvel>>>>>>`;
  return latin1Bytes(dictionary);
}

/** The place in a file that was left for a signature. */
export class SignatureGap {
  private constructor(
    private readonly file: Uint8Array,
    private readonly byteRangeAt: number,
    private readonly reserved: number,
  ) {}

  /** Looks behind the bytes that the file had before. Null unless there is exactly one such place. */
  static find(file: Uint8Array, from: number, reserved: number): SignatureGap | null {
    const at = indexOf(file, PLACEHOLDER, from);
    if (at < 0 || indexOf(file, PLACEHOLDER, at + 1) >= 0) return null;
    const start = at + PLACEHOLDER.length;
    const isWhole = holdsAt(file, `${CONTENTS}${"0".repeat(2 * reserved)}>`, start);
    return isWhole ? new SignatureGap(file, at, reserved) : null;
  }

  /** Where the signature's "<" stands, and the first byte behind its ">". */
  get #gap(): readonly [number, number] {
    const start = this.byteRangeAt + PLACEHOLDER.length + CONTENTS.length - 1;
    return [start, start + 2 * this.reserved + 2];
  }

  /** Writes down which bytes are signed, and gives them. */
  signedBytes(): Uint8Array {
    const [start, end] = this.#gap;
    const range = `/ByteRange [0 ${start} ${end} ${this.file.length - end}]`.padEnd(PLACEHOLDER.length);
    if (range.length > PLACEHOLDER.length) throw new SignError("The file is too large to sign", "space");
    this.file.set(new TextEncoder().encode(range), this.byteRangeAt);
    return joinBytes([this.file.subarray(0, start), this.file.subarray(end)]);
  }

  fill(signature: Uint8Array): void {
    if (signature.length > this.reserved) {
      throw new SignError("The signature does not fit the space reserved for it", "space");
    }
    this.file.set(new TextEncoder().encode(hexText(signature)), this.#gap[0] + 1);
  }
}
