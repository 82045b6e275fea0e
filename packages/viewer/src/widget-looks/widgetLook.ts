import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import type { CaptionFont } from "@quorvel/fonts/pdf-fonts/document-fonts/standardFace";
import type { ObjectRef } from "@quorvel/pdf/files/page-readers/inheritance";

/** The looks that a form widget has besides its normal appearance. */
export interface WidgetLook {
  /** The appearance stream for a pointer over the widget. */
  readonly rollover: ObjectRef | null;
  /** The appearance stream of the pressed widget. */
  readonly down: ObjectRef | null;
  readonly hasAppearance: boolean;
  /** These are for a widget without any appearance stream, which is drawn from what its dictionary says. */
  readonly icon: IconLook | null;
  readonly rolloverIcon: IconLook | null;
  readonly downIcon: IconLook | null;
}

/** A button's face made of an icon, a caption and a border. Colours have 1, 3 or 4 components from 0 to 1. */
export interface IconLook {
  readonly caption: string | null;
  /** 0 stands for a size that fits. */
  readonly captionSize: number;
  readonly captionFont: CaptionFont;
  readonly captionColour: readonly number[] | null;
  /** The form XObject. */
  readonly icon: ObjectRef;
  readonly bbox: Rect;
  readonly layout: TextPosition;
  readonly background: readonly number[] | null;
  readonly border: readonly number[] | null;
  readonly borderWidth: number;
  readonly fit: IconFit;
}

/** Where the caption stands: 1 nowhere, 2 below the icon, 3 above it, 4 right of it, 5 left of it, 6 on top of it. */
export type TextPosition = 1 | 2 | 3 | 4 | 5 | 6;

export interface IconFit {
  /** The icon is scaled always, only when it is bigger than its box, only when it is smaller, or never. */
  readonly when: "A" | "B" | "S" | "N";
  /** Each axis by itself, or in proportion. */
  readonly how: "A" | "P";
  /** How much of the room left over lies left of the icon and below it, in fractions. */
  readonly at: readonly [number, number];
}

/** A widget that is to be drawn with another look than its normal one. */
export interface AppearanceSwap {
  readonly ref: ObjectRef;
  readonly rect: Rect;
  readonly rotation: PageRotation;
  readonly look: { readonly stream: ObjectRef } | { readonly icon: IconLook };
}
