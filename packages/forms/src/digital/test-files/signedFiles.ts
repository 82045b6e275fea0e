import { hexText } from "@quorvel/core/hexText";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { buildSignedData, type SignedDataParts } from "../cms/buildSignedData";
import { digest } from "../keys/provider/digests";
import { importSigningKey, keySigner } from "../keys/provider/signingKeys";
import { authorityFile, certificateOf } from "./authority";

export type Objects = Readonly<Record<number, string>>;

const TRAILER = "/Size 40 /Root 1 0 R";

/** Writes objects with their cross-reference table, behind whatever the file holds. */
export function revise(file: TestFile, objects: Objects, trailer = TRAILER, freed: readonly number[] = []): TestFile {
  const previous = /startxref\n(\d+)\n%%EOF\s*$/.exec(file.text)?.[1];
  const numbers = Object.keys(objects).map(Number);
  for (const num of numbers) file.object(num, objects[num]!);
  return file.table(numbers, previous ? `${trailer} /Prev ${previous}` : trailer, freed);
}

const RESERVED = 8000;
/** What a signature dictionary holds until its file is signed. */
export const UNSIGNED = `/ByteRange [0 ${"0".repeat(10)} ${"0".repeat(10)} ${"0".repeat(10)}] /Contents <${"00".repeat(RESERVED)}>`;

/** Puts a signature over the file as it is into the place that was left for it. */
export async function signFile(file: TestFile, sign: (signed: Uint8Array) => Promise<Uint8Array>): Promise<TestFile> {
  const at = file.text.indexOf(UNSIGNED);
  const start = file.text.indexOf("<", at);
  const end = at + UNSIGNED.length;
  const range = [start, end, file.text.length - end].map((number) => String(number).padStart(10, "0"));
  const before = `${file.text.slice(0, at)}/ByteRange [0 ${range.join(" ")}] /Contents `;
  const after = file.text.slice(end);
  const signature = hexText(await sign(latin1Bytes(before + after)));
  file.text = `${before}<${signature.padEnd(2 * RESERVED, "0")}>${after}`;
  return file;
}

/** Signs as a person of the test authority does. */
export async function signAs(
  name: "rsa" | "p256",
  signed: Uint8Array,
  parts: Partial<SignedDataParts> = {},
): Promise<Uint8Array> {
  const signer = keySigner(await importSigningKey(authorityFile(`${name}.key`)));
  return buildSignedData({
    certificate: certificateOf(name),
    chain: [certificateOf("office")],
    signer,
    contentDigest: await digest(signer.digest, signed),
    signingTime: Date.now(),
    ...parts,
  });
}

export const stream = (dict: string, data: string) =>
  `<< /Length ${data.length} ${dict} >>\nstream\n${data}\nendstream`;

/** A page with a text field and a signature field, ready to be signed. */
export const CONTRACT: Objects = {
  1: "<< /Type /Catalog /Pages 2 0 R /AcroForm 5 0 R >>",
  2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
  3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Contents 4 0 R /Annots [6 0 R 7 0 R] >>",
  4: stream("", "0 0 9 9 re f"),
  5: "<< /Fields [6 0 R 7 0 R] /SigFlags 3 >>",
  6: "<< /Type /Annot /Subtype /Widget /FT /Tx /T (price) /V (100) /Rect [0 0 9 9] >>",
  7: "<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) /V 8 0 R /P 3 0 R /Rect [10 10 20 20] >>",
  8: `<< /Type /Sig /Filter /Adobe.PPKLite /SubFilter /adbe.pkcs7.detached ${UNSIGNED} /Reason (seen) >>`,
};

export function contract(changes: Objects = {}): TestFile {
  return revise(new TestFile(), { ...CONTRACT, ...changes });
}

interface SecondBeginning {
  /** From this length of the file on it counts. */
  readonly length: number;
  /** The number of its catalogue. */
  readonly root: number;
  /** What it says of its pages. */
  readonly named: string;
}

/** Begins as a file made for the web does, with a table of all objects that counts once the file is as long as it says. */
export function contractWithTwoBeginnings(changes: Objects, { length, root, named }: SecondBeginning): TestFile {
  const file = new TestFile().object(20, `<< /Linearized 1 /L ${length} /H [9 9] /E 9 /T 9 ${named} >>`);
  const room = " ".repeat(800);
  revise(file.write(room), { ...CONTRACT, ...changes });
  const rows = [...file.offsets].map(([num, at]) => `${num} 1\n${String(at).padStart(10, "0")} 00000 n \n`);
  const table = `xref\n${rows.join("")}trailer\n<< /Root ${root} 0 R >>\n`;
  file.text = file.text.replace(room, table.padEnd(room.length));
  return file;
}
