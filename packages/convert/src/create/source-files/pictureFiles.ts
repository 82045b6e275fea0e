import { readPictureHeader } from "@quorvel/core/pictures/pictureHeader";

/** What the first bytes of a picture say. */
export interface ImageInfo {
  readonly kind: "png" | "jpg";
  /** In pixels. */
  readonly w: number;
  readonly h: number;
  /** 72 where the file doesn't tell. */
  readonly dpiX: number;
  readonly dpiY: number;
}

const USUAL_DPI = 72;

/** Null for what is neither a PNG nor a JPEG file. */
export function imageInfo(bytes: Uint8Array): ImageInfo | null {
  const header = readPictureHeader(bytes);
  if (!header) return null;
  const { type, width, height, resolution } = header;
  return { kind: type, w: width, h: height, dpiX: resolution?.x ?? USUAL_DPI, dpiY: resolution?.y ?? USUAL_DPI };
}
