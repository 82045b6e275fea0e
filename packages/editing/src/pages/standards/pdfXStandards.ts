/** The standards for files that go to a press ("x…") or are exchanged between engineers ("e1"). */
export type PdfXPart = "x1a" | "x3" | "x4" | "e1";
export type PressPart = Exclude<PdfXPart, "e1">;

interface PressStandard {
  readonly name: string;
  /** What a file of the standard says of itself, in its plain entries and in its packet. */
  readonly version: string;
  readonly conformance?: string;
}

export const PRESS_STANDARDS: Readonly<Record<PressPart, PressStandard>> = {
  x1a: { name: "PDF/X-1a", version: "PDF/X-1:2001", conformance: "PDF/X-1a:2001" },
  x3: { name: "PDF/X-3", version: "PDF/X-3:2002" },
  x4: { name: "PDF/X-4", version: "PDF/X-4" },
};

/** The properties of a file's packet that name the standard it claims to keep to. */
export const PRESS_CLAIM = "pdfxid:GTS_PDFXVersion";
export const ENGINEERING_CLAIM = "pdfe:ISO_PDFEVersion";

export const standardName = (part: PdfXPart) => (part === "e1" ? "PDF/E-1" : PRESS_STANDARDS[part].name);

export const isPdfXPart = (part: string): part is PdfXPart => part === "e1" || Object.hasOwn(PRESS_STANDARDS, part);

/** These are printed with inks alone, by rules from before there was transparency. */
export const isInkOnly = (part: PdfXPart) => part === "x1a" || part === "x3";

/** Sound, films and models on a page. Engineers exchange models. */
export function multimediaKinds(part: PdfXPart): readonly string[] {
  const kinds = ["Movie", "Sound", "Screen", "RichMedia"];
  return part === "e1" ? kinds : [...kinds, "3D"];
}
