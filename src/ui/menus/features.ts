/**
 * What commands and menus call elsewhere.
 * `frame/commands.ts` holds what the frame needs, too.
 */
export { markTextForRedaction } from "@app/commands/content/redaction-marks/marks";
export { groupSelection, ungroupSelection } from "@app/commands/markup-and-view/markups";
export { rotateView, setPageLayout } from "@app/commands/markup-and-view/view";
export { setHideAll } from "@app/markuplist/comments/commentPanelStore";
export { setMarquee } from "@app/ui/sheet/pointer-input/marqueeZoom";
export { clearTextSelection } from "@app/ui/sheet/pointer-input/textSelection";
export { linkUnderPointer, markupUnderPointer } from "@app/ui/sheet/pointer-input/underPointer";
export * from "@app/ui/sheet/view-modes";
export { followLink } from "../sheet/links/following";
export { findLinkById, refreshLinks } from "../sheet/links/frontLinks";
export { openLinkDialog, removeLink } from "../sheet/links/linkMarkups";
