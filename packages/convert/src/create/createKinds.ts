import { imageInfo } from "./source-files/pictureFiles";

/** The Office files that a PDF can be made from, by their ending, and the program that people know them by. */
export const OFFICE_PROGRAMS = { docx: "Word", xlsx: "Excel", pptx: "PowerPoint" } as const;

export type OfficeKind = keyof typeof OFFICE_PROGRAMS;
export type CreateKind = "image" | OfficeKind;

const OFFICE_KINDS = Object.keys(OFFICE_PROGRAMS) as OfficeKind[];

/** The endings of all files that a PDF can be made from, as file pickers take them. */
export const CREATE_ENDINGS = [...OFFICE_KINDS, "png", "jpg", "jpeg"].map((ending) => `.${ending}`).join(",");

/** What a file can be turned into a PDF as; null when it can't. Pictures are known by their bytes, whatever their name. */
export function createKind(name: string, bytes: Uint8Array): CreateKind | null {
  if (imageInfo(bytes)) return "image";
  const ending = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  const isZip = bytes[0] === 0x50 && bytes[1] === 0x4b;
  return (isZip && OFFICE_KINDS.find((kind) => kind === ending)) || null;
}
