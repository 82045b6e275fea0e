/** What the OCR engine finds in a picture: blocks of paragraphs, lines and words, in pixels with y downwards. */

export interface OcrBox {
  readonly x0: number;
  readonly y0: number;
  readonly x1: number;
  readonly y1: number;
}

export interface RecognisedWord {
  readonly text: string;
  /** From 0 to 100. */
  readonly confidence: number;
  readonly bbox: OcrBox;
}

export interface RecognisedLine {
  /** Its two ends. */
  readonly baseline?: OcrBox | null;
  readonly words: readonly RecognisedWord[];
}

export interface RecognisedBlock {
  readonly paragraphs: readonly { readonly lines: readonly RecognisedLine[] }[];
}
