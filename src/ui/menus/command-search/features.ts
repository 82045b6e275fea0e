/** What the command search finds and runs that stands elsewhere. */

export { quickSearch, searchAndShowHit } from "@app/commands/markup-and-view";
export { endBox, startBox } from "@app/commands/pages/cropLabelsSelection";
export { insertFromClipboard } from "@app/commands/pages/insert-replace-extract";
export { arePagesFirst, arePagesLast, movePages, rotatePages } from "@app/commands/pages/pageOrder";
export { formFieldKinds, setCreateKind } from "@app/forms/design/designStore";
export type { FillMark } from "@app/forms/filling/fillStore";
export { askForSignature, chooseFillMark } from "@app/forms/filling/fillTools";
export { closeCompare } from "@app/search/compare/comparison/closeCompare";
export { openFindSimilar } from "@app/search/symbols/dialog/findSimilarStore";
export { useDocumentTools } from "@app/ui/document-tools/menu/useDocumentTools";
export { openWebPageDialog } from "@app/ui/export/light-copy-and-web-page/webPageDialog";
export { openPageActionsDialog } from "@app/ui/page-dialogs/page-actions";
export { toolSetMenuItems } from "@app/ui/panels/markup-popup/toolSetMenu";
export { settingsSearchIndex } from "@app/ui/settings/settings-dialog/searchIndex";
export {
  addLink,
  followLink,
  linkLabel,
  openLinkDialog,
  pageLinksOf,
  removeLink,
} from "@app/ui/sheet/links";
export { runMenuAction, selectionTarget } from "@app/ui/sheet/menu-actions";
