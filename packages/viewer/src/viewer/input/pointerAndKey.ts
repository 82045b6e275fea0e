import type { Modifiers, PageView, Point } from "@quorvel/core/geometry/geometry";

export interface ViewerPointer extends Modifiers {
  readonly phase: "down" | "move" | "up" | "cancel";
  /** Null over no page. */
  readonly page: number | null;
  readonly pdf: Point | null;
  /** In the viewer's content coordinates. */
  readonly viewer: Point;
  readonly view: PageView | null;
  readonly button: 0 | 1 | 2;
  readonly buttons: number;
  readonly pointerKind: "mouse" | "pen" | "touch";
  readonly pointerId: number;
  /** Milliseconds. */
  readonly time: number;
  /** During a drag that belongs to one page: the page under the pointer now. */
  readonly over?: { readonly page: number; readonly pdf: Point; readonly view: PageView } | null;
}

export interface ViewerKey extends Modifiers {
  readonly phase: "down" | "up";
  readonly key: string;
  readonly code: string;
  readonly repeat: boolean;
  /** The key was pressed in a field that takes text. */
  readonly inEditable: boolean;
}
