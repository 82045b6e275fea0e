/**
 * What commands and menus call elsewhere.
 * `frame/commands.ts` holds what the frame needs, too.
 */
export { markTextForRedaction } from "@app/commands/content/redaction-marks/marks";
export { groupSelection, rotateView, setPageLayout, ungroupSelection } from "@app/commands/markup-and-view";
export { setHideAll } from "@app/markuplist/comments/commentPanelStore";
export {
  findLinkById,
  followLink,
  openLinkDialog,
  refreshLinks,
  removeLink,
} from "@app/ui/sheet/links";
export { setMarquee } from "@app/ui/sheet/pointer-input/marqueeZoom";
export { clearTextSelection } from "@app/ui/sheet/pointer-input/textSelection";
export { linkUnderPointer, markupUnderPointer } from "@app/ui/sheet/pointer-input/underPointer";
export * from "@app/ui/sheet/view-modes";
