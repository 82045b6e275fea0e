import type { Point } from "@quorvel/core/geometry/geometry";

/** The picture of a signature or of initials. Points count from the top left corner, downwards. */
export type SignaturePicture = InkSignature | ImageSignature;

export interface InkSignature {
  readonly kind: "ink";
  readonly strokes: readonly (readonly Point[])[];
  /** "#rrggbb". */
  readonly colour: string;
  readonly width: number;
}

export interface ImageSignature {
  readonly kind: "image";
  readonly mimeType: "image/png" | "image/jpeg";
  readonly dataBase64: string;
  readonly pixelWidth: number;
  readonly pixelHeight: number;
  readonly origin: "type" | "upload";
  /** Only of typed ones. */
  readonly text?: string;
  readonly font?: string;
  readonly colour?: string;
}
