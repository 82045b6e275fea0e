import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import type { ActionData } from "@quorvel/pdf/files/page-readers/pdfActions";
import type { AppearanceSlots } from "../../widget-looks/icon-looks/appearanceSlots";

export type FieldType = "Tx" | "Btn" | "Ch" | "Sig";

/** One widget annotation of a page, with its form field's facts. */
export interface PageWidget {
  readonly id: string;
  readonly page: number;
  readonly fieldName: string;
  readonly fieldType: FieldType | null;
  readonly rect: Rect;
  readonly fieldFlags: number;
  readonly annotationFlags: number;
  readonly value: WidgetValue;
  readonly defaultValue: WidgetValue;
  readonly options: readonly WidgetOption[];
  /** Of check boxes and radio buttons: "Off" and the on state, where it is known. */
  readonly appearanceStates: readonly string[];
  readonly exportValue?: string;
  readonly maxLength: number | null;
  /** Left, centre, right. */
  readonly alignment: 0 | 1 | 2;
  readonly fontSize: number | null;
  readonly rotation: PageRotation;
  readonly tooltip?: string;
  readonly actions: WidgetActions;
  /** It lies on a markup that stands before it in the file, and would cover it on the screen. */
  readonly isOnMarkup?: true;
  /** What the picture of a text field says, which may be an old answer. Empty for a dropdown where nobody can tell. */
  readonly shownText?: string;
  /** Which pictures `widgetAppearances` can draw. */
  readonly appearance?: AppearanceSlots;
  readonly buttonFace?: ButtonFace;
  readonly toggleFace?: ToggleFace;
  readonly entryFace?: EntryFace;
}

export type WidgetValue = string | readonly string[] | null;

export interface WidgetOption {
  readonly value: string;
  readonly display: string;
}

/** Colours are "#rrggbb". */
interface WidgetFace {
  readonly caption: string | null;
  readonly background: string | null;
  readonly border: string | null;
  readonly text: string | null;
}

/** How a push button looks. */
export interface ButtonFace extends WidgetFace {
  readonly rolloverCaption?: string;
  readonly downCaption?: string;
  readonly appearance?: true;
}

/** How a check box or radio button looks. */
export interface ToggleFace extends WidgetFace {
  /** The field has a value entry. */
  readonly valueEntry: boolean;
  /** The on and the off look are one object. */
  readonly sameLooks: boolean;
  /** Only with a border colour. */
  readonly borderWidth?: number;
}

/** How a field for texts or choices looks. */
export interface EntryFace extends Omit<WidgetFace, "caption"> {
  readonly borderWidth: number;
  /** The name under which the form knows the font, such as "Helv". */
  readonly font: string;
}

/**
 * When actions run, by the keys of a PDF's additional actions: keystroke, format, validate, calculate, mouse up, down,
 * enter and exit, focus, blur, page opened, closed, visible and invisible. What activates the widget runs at mouse up.
 */
export type TriggerKey = "K" | "F" | "V" | "C" | "U" | "D" | "E" | "X" | "Fo" | "Bl" | "PO" | "PC" | "PV" | "PI";

export type WidgetActions = Readonly<Partial<Record<TriggerKey, readonly WidgetAction[]>>>;

export interface WidgetAction {
  readonly subtype: string;
  readonly data: WidgetActionData;
}

export interface WidgetActionData extends Omit<ActionData, "D" | "newWindow"> {
  readonly newWindow?: boolean;
  /** The destination as the file has it. */
  readonly D?: unknown;
  /** Where a destination in this drawing leads; null for a page that it no longer has. */
  readonly page?: number | null;
  /** The name of the fit, such as "XYZ", and what follows it. */
  readonly fit?: string | null;
  readonly args?: readonly unknown[];
}

export interface AppearancePicture {
  readonly canvas: HTMLCanvasElement;
  readonly width: number;
  readonly height: number;
  /** Pixels per page unit. */
  readonly scale: number;
}

/** A picture for a part of a page. */
export interface PlacedLook {
  /** Of the annotation, where the picture is of one alone. */
  readonly id?: string;
  /** Its top left corner on the page. */
  readonly x: number;
  readonly y: number;
  readonly element: HTMLCanvasElement | SVGElement;
  /** Its pixels per page unit. */
  readonly scale: number;
}

/** An annotation of a page, by its object. */
export interface FoundAnnotation {
  readonly id: string;
  readonly rect: Rect;
  /** It is to be drawn although the file hides it. */
  readonly isHidden?: boolean;
}

export interface MarkupAppearance extends AppearancePicture {
  readonly rect: Rect;
}

export interface WidgetAppearance {
  readonly normal?: AppearancePicture;
  /** Of check boxes and radio buttons. */
  readonly on?: AppearancePicture;
  readonly off?: AppearancePicture;
  /** Of push buttons. */
  readonly rollover?: AppearancePicture;
  readonly down?: AppearancePicture;
}
