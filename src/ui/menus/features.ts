/**
 * What commands and menus call elsewhere. One that isn't built yet is a promise, or quiet where it is asked all
 * the time; whoever builds it hands it on here. `frame/commands.ts` holds those that the frame needs, too.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Quad } from "@quorvel/core/geometry";
import type { LinkRecord } from "@quorvel/core/links/linkRecord";
import { notBuilt } from "@quorvel/core/notBuilt";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/types";

export { groupSelection, rotateView, setPageLayout, ungroupSelection } from "@app/commands/markup-and-view";
export { toggleFullScreen } from "@app/ui/sheet/view-modes/fullScreen";

// src/markuplist/comments/commentPanelStore.ts
export const setHideAll: (hide: boolean) => void = notBuilt;

// src/ui/sheet/view-modes
export const setReadMode: (on: boolean) => void = notBuilt;
export const readModeBlocksKey: (event: KeyboardEvent) => boolean = () => false;
export const setPresentation: (on: boolean) => void = notBuilt;
export const zoomToSelection: () => void = notBuilt;
export const stepPlaceHistory: (direction: "back" | "forward") => void = notBuilt;
export const startAutoScroll: () => void = notBuilt;
export const stopAutoScroll: () => void = notBuilt;
export const isAutoScrolling: () => boolean = () => false;
/** One step faster or slower. */
export const changeAutoScrollSpeed: (step: 1 | -1) => void = notBuilt;
export const isReadingArticle: () => boolean = () => false;
export const stepArticle: (step: 1 | -1) => void = notBuilt;
export const endArticleReading: () => void = notBuilt;
/** Shows the page bar again and starts its time anew. */
export const wakePageBar: () => void = () => {};

// src/ui/sheet/pointer-input
export const setMarquee: (on: boolean) => void = notBuilt;
export const clearTextSelection: () => void = notBuilt;
export const markupUnderPointer: (pointer: ViewerPointer) => Annotation | null = () => null;
export const linkUnderPointer: (pointer: ViewerPointer) => LinkRecord | null = () => null;

// src/ui/sheet/links
export const openLinkDialog: (mode: "text" | "markup" | "edit", linkId?: string) => void = notBuilt;
export const findLinkById: (id: string) => LinkRecord | null = () => null;
export const followLink: (link: LinkRecord) => void = notBuilt;
export const removeLink: (id: string) => void = notBuilt;
/** Draws the outlines of all links anew. */
export const refreshLinks: () => void = () => {};

// src/ui/redaction: gives the id of the mark
export const markTextForRedaction: (page: PageIndex, quads: readonly Quad[], text: string) => string | null = notBuilt;
