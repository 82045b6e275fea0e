import type { Modifiers, PageView, Point } from "@quorvel/core/geometry/geometry";
import { viewToPage } from "@quorvel/core/geometry/page";
import type { ViewerPointer } from "./pointerAndKey";

/** What a record is made of: a pointer or mouse event, or what was kept of one. */
export type PointerFacts = Pick<
  MouseEvent,
  "clientX" | "clientY" | "button" | "buttons" | "shiftKey" | "ctrlKey" | "altKey" | "metaKey" | "timeStamp"
> &
  Partial<Pick<PointerEvent, "pointerId" | "pointerType">>;

/** Tells where things lie: a `PdfViewer`. */
export interface PointerSurface {
  clientToViewer(clientX: number, clientY: number): Point;
  pageAtViewer(point: Point): { readonly page: number; readonly pdf: Point } | null;
  pageView(page: number): PageView | null;
}

/** The viewer's own record of a pointer event. During a drag it belongs to the page on which the drag began. */
export function toViewerPointer(
  surface: PointerSurface,
  event: PointerFacts,
  phase: ViewerPointer["phase"],
  pinnedPage?: number | null,
): ViewerPointer {
  const viewer = surface.clientToViewer(event.clientX, event.clientY);
  return {
    phase,
    ...placeOf(surface, viewer, pinnedPage ?? null),
    viewer,
    button: event.button === 1 || event.button === 2 ? event.button : 0,
    buttons: event.buttons ?? 0,
    pointerKind: event.pointerType === "pen" || event.pointerType === "touch" ? event.pointerType : "mouse",
    pointerId: event.pointerId ?? 1,
    time: event.timeStamp ?? 0,
    ...modifiersOf(event),
  };
}

export function modifiersOf({ shiftKey, ctrlKey, altKey, metaKey }: PointerFacts | KeyboardEvent): Modifiers {
  return { shift: shiftKey, ctrl: ctrlKey, alt: altKey, meta: metaKey };
}

function placeOf(
  surface: PointerSurface,
  point: Point,
  pinnedPage: number | null,
): Pick<ViewerPointer, "page" | "pdf" | "view" | "over"> {
  const found = surface.pageAtViewer(point);
  const foundView = found && surface.pageView(found.page);
  const under = found && foundView ? { ...found, view: foundView } : null;
  if (pinnedPage === null) return under ?? { page: null, pdf: null, view: null };
  const view = surface.pageView(pinnedPage);
  if (!view) return { page: null, pdf: null, view: null };
  return { page: pinnedPage, pdf: viewToPage(view, point), view, over: under };
}
