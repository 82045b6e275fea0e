import type { Rgb } from "../pageDrawing";

export const STAMP_KINDS = ["Header", "Watermark", "Bates"] as const;
export type StampKind = (typeof STAMP_KINDS)[number];

/** In the order in which the texts of a header are drawn. */
export const STAMP_POSITIONS = [
  "top-left",
  "top-centre",
  "top-right",
  "bottom-left",
  "bottom-centre",
  "bottom-right",
] as const;
export type StampPosition = (typeof STAMP_POSITIONS)[number];

export const STAMP_FONTS = [
  "Helvetica",
  "Helvetica-Bold",
  "Times-Roman",
  "Times-Bold",
  "Courier",
  "Courier-Bold",
] as const;
export type StampFont = (typeof STAMP_FONTS)[number];

export interface StampPages {
  /** As people type it; every page without one. */
  readonly range?: string;
  /** By page number, not by place among the chosen pages. */
  readonly subset?: "all" | "odd" | "even";
}

export interface StampLook {
  readonly font?: string;
  readonly size?: number;
  readonly colour?: Rgb;
  readonly opacity?: number;
}

/** In points, from the edges of the page as it is shown. */
export interface StampMargins {
  readonly top: number;
  readonly bottom: number;
  readonly left: number;
  readonly right: number;
}

interface CommonSpec {
  readonly pages?: StampPages;
  readonly look?: StampLook;
}

export interface HeaderSpec extends CommonSpec {
  readonly kind: "Header";
  readonly margins: StampMargins;
  readonly texts: Readonly<Partial<Record<StampPosition, string>>>;
}

export interface BatesNumbering {
  readonly prefix?: string;
  readonly digits: number;
  readonly start: number;
  readonly suffix?: string;
}

export interface BatesSpec extends CommonSpec, BatesNumbering {
  readonly kind: "Bates";
  readonly margins: StampMargins;
  readonly position: StampPosition;
}

export interface WatermarkSpec extends CommonSpec {
  readonly kind: "Watermark";
  readonly text?: string;
  /** Degrees counter-clockwise. */
  readonly rotation?: number;
  /** A PNG or JPEG file, in place of the text, or the picture that the present watermark has. */
  readonly image?: Uint8Array | "placed";
  /** The picture's width as a share of the page's. */
  readonly imageScale?: number;
  /** Under what the page itself draws. */
  readonly behind?: boolean;
}

export type StampSpec = HeaderSpec | BatesSpec | WatermarkSpec;

export interface NormalLook {
  readonly font: StampFont;
  readonly size: number;
  readonly colour: Rgb;
  readonly opacity: number;
}

export function normalLook({ font, size, colour, opacity }: StampLook = {}): NormalLook {
  const [red, green, blue] = [0, 1, 2].map((index) => clamped(colour?.[index], 0, 1, 0));
  return {
    font: STAMP_FONTS.find((name) => name === font) ?? "Helvetica",
    size: clamped(size, 4, 200, 10),
    colour: [red, green, blue],
    opacity: clamped(opacity, 0, 1, 1),
  };
}

/** What is no number becomes the fallback. */
export function clamped(value: number | undefined, least: number, most: number, fallback: number): number {
  return value === undefined || Number.isNaN(value) ? fallback : Math.min(Math.max(value, least), most);
}
