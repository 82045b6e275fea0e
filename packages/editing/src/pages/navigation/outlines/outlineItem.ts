import type { Destination } from "../destinations/destination";

/** A bookmark. A document's outline is a list of them, each with those below it. */
export interface OutlineItem {
  /** New with every reading. */
  readonly id: string;
  readonly title: string;
  readonly dest: Destination | null;
  readonly uri: string | null;
  /** Whether it does something else than lead to a page or a web address. */
  readonly otherAction: boolean;
  readonly actionKind?: string;
  readonly remote?: RemotePlace;
  readonly nameUsed?: NameUsed;
  readonly keptAction?: KeptAction;
  readonly open: boolean;
  readonly bold: boolean;
  readonly italic: boolean;
  /** Red, green and blue from 0 to 1; null for black. */
  readonly colour: readonly [number, number, number] | null;
  readonly children: readonly OutlineItem[];
  /** The object that it was read from, as "12 0 R". */
  readonly source: string | null;
}

/** Where a bookmark leads in another file. */
export interface RemotePlace {
  readonly file: string;
  /** Counted from 0. */
  readonly page: number | null;
  /** The destination's name, or how it shows its page. */
  readonly dest?: string;
}

/** The named destination that a bookmark leads to. */
export interface NameUsed {
  readonly name: string;
  /** Whether it was given as a name; else it was a string. */
  readonly asName: boolean;
  readonly viaAction?: boolean;
}

/** An action that can be written into any file. */
export type KeptAction =
  | { readonly kind: "Named"; readonly name: string }
  | {
      readonly kind: "GoToR";
      readonly file: string;
      readonly dest:
        | { readonly name: string; readonly asName: boolean }
        | { readonly array: readonly (number | string | null)[] }
        | null;
      readonly newWindow?: boolean;
    };

export interface OutlinePlace {
  readonly item: OutlineItem;
  /** Null at the top. */
  readonly parent: OutlineItem | null;
  readonly index: number;
  readonly depth: number;
}

let lastNumber = 0;

export function newOutlineId(): string {
  return `bm-${Date.now().toString(36)}-${++lastNumber}`;
}

export function makeOutlineItem(title: string, dest: Destination | null): OutlineItem {
  return {
    id: newOutlineId(),
    title,
    dest,
    uri: null,
    otherAction: false,
    open: true,
    bold: false,
    italic: false,
    colour: null,
    children: [],
    source: null,
  };
}
