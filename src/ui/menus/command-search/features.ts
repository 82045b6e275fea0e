/** What the command search finds and runs that stands elsewhere. */

export { quickSearch, searchAndShowHit } from "@app/commands/markup-and-view/search";
export { endBox, startBox } from "@app/commands/pages/cropLabelsSelection";
export { insertFromClipboard } from "@app/commands/pages/insert-replace-extract/inserting";
export { arePagesFirst, arePagesLast, movePages, rotatePages } from "@app/commands/pages/pageOrder";
export { formFieldKinds, setCreateKind } from "@app/forms/design/designStore";
export type { FillMark } from "@app/forms/filling/fillStore";
export { askForSignature, chooseFillMark } from "@app/forms/filling/fillTools";
export { closeCompare } from "@app/search/compare/comparison/closeCompare";
export { openFindSimilar } from "@app/search/symbols/dialog/findSimilarStore";
export { useDocumentTools } from "@app/ui/document-tools/menu/useDocumentTools";
export { toolSetMenuItems } from "@app/ui/panels/markup-popup/toolSetMenu";
export { settingsSearchIndex } from "@app/ui/settings/settings-dialog/searchIndex";
export { openWebPageDialog } from "../../export/light-copy-and-web-page/openWebPageDialog";
export { openPageActionsDialog } from "../../page-dialogs/page-actions/pageActionsState";
export { followLink } from "../../sheet/links/following";
export { linkLabel, pageLinksOf } from "../../sheet/links/frontLinks";
export { addLink, openLinkDialog, removeLink } from "../../sheet/links/linkMarkups";
export { selectionTarget } from "../../sheet/menu-actions/openMenus";
export { runMenuAction } from "../../sheet/menu-actions/runMenuAction";
