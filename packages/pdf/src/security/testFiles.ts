import { PdfObjects } from "../objects/reader/pdfObjects";
import type { PdfDict, PdfValue } from "../objects/syntax/pdfValue";

/** A plain file of the objects given, each in PDF syntax, with a classic cross-reference table. */
export function plainFile(objects: Readonly<Record<number, string>>, trailer = "/Root 1 0 R /Info 5 0 R"): Uint8Array {
  const numbers = Object.keys(objects).map(Number);
  let text = "%PDF-1.6\n";
  let table = "xref\n0 1\n0000000000 65535 f \n";
  for (const num of numbers) {
    table += `${num} 1\n${String(text.length).padStart(10, "0")} 00000 n \n`;
    text += `${num} 0 obj\n${objects[num]}\nendobj\n`;
  }
  const end = `trailer\n<< /Size ${Math.max(...numbers) + 1} ${trailer} >>\nstartxref\n${text.length}\n%%EOF\n`;
  return Buffer.from(text + table + end, "latin1");
}

/** A page with a title, a content stream and metadata. */
export const SITE_PLAN: Readonly<Record<number, string>> = {
  1: "<< /Type /Catalog /Pages 2 0 R /Metadata 6 0 R >>",
  2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
  3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 100] /Contents 4 0 R >>",
  4: "<< /Length 12 >>\nstream\n0 0 9 9 re f\n\nendstream",
  5: "<< /Title (Site plan) >>",
  6: "<< /Type /Metadata /Subtype /XML /Length 8 >>\nstream\n<x:meta>\nendstream",
};

/** What can be read of a file from its trailer on, with the numbers of its objects left out. */
export function contentOf(bytes: Uint8Array): unknown {
  const reader = PdfObjects.open(bytes);
  const seen = new Set<number>();
  const plain = (value: PdfValue | undefined): unknown => {
    if (value === null || typeof value !== "object") return value;
    if (Array.isArray(value)) return value.map(plain);
    if (value.kind === "string") return `(${Buffer.from(value.bytes).toString("latin1")})`;
    if (value.kind === "name") return `/${value.name}`;
    if (value.kind === "dict") return dictContent(value);
    if (seen.has(value.num)) return "seen";
    seen.add(value.num);
    return plain(reader.get(value.num));
  };
  const dictContent = (dict: PdfDict) => {
    const entries = [...dict.entries].map(([key, value]) => [key, plain(value)]);
    const data = dict.stream && Buffer.from(reader.rawStreamData(dict) ?? []).toString("latin1");
    return { ...Object.fromEntries(entries), ...(dict.stream && { data }) };
  };
  const { trailer } = reader;
  return { root: plain(trailer?.entries.get("Root")), info: plain(trailer?.entries.get("Info")) };
}
