/**
 * What the menus show and open that stands elsewhere. The code of a dialog comes `later`, when it is first opened.
 */
import { useDesign } from "@app/forms/design/designStore";
import { useCommentPanelStore } from "@app/markuplist/comments/commentPanelStore";
import { later } from "../../shell/frame/later";

// The dialogs of the bar, each shown while it is open.

export const SettingsDialog = later(
  async () => (await import("../../settings/settings-dialog/SettingsDialog")).SettingsDialog,
);
export const DocumentPropertiesDialog = later(
  async () => (await import("../document-dialogs/DocumentPropertiesDialog")).DocumentPropertiesDialog,
);
export const DestinationsDialog = later(
  async () => (await import("../document-dialogs/DestinationsDialog")).DestinationsDialog,
);
export const TakeoffImportDialog = later(
  async () => (await import("@app/measure/takeoff-import/dialog/TakeoffImportDialog")).TakeoffImportDialog,
);

export { hubSections } from "@app/collab/hub/sections";
export { downloadWithMarkups } from "@app/drawings/exporting/pdfCopies";
export { loadXfdfFile, saveMarkupsAsXfdf } from "@app/drawings/exporting/saveMarkups";
export {
  downloadMarkupsCsv,
  downloadMarkupsSummary,
  downloadMeasurementSummary,
} from "@app/drawings/exporting/summaries";
export { openSecurityDialog } from "@app/forms/document-security/securityDialog";
export { openSign } from "@app/forms/signing-client/signaturesState";
export { rebuildMatchlines, startJoinSheets } from "@app/measure/matchlines/joinSheets";
export { setDigitalIdsOpen } from "@app/state/digital-ids/digitalIds";
export { showRightPanel } from "@app/state/sidePanels";
export { workTogether } from "@app/ui/document-tools/features";
export { openLightCopyDialog } from "@app/ui/export/dialogs/exportDialogs";
export { switchProfile, useLayoutModified, useProfiles } from "../../settings/profiles/profileStore";

/** Whether the view hides every markup. */
export function useHideAll(): boolean {
  return useCommentPanelStore(({ hideAll }) => hideAll);
}

export { useIsSetOpen } from "@app/commands/drawing-set/open-set/openSet";
export { openAsSet, openSetFilePicker } from "@app/commands/drawing-set/open-set/picking";
export { saveSetFile, saveSetFiles } from "@app/commands/drawing-set/open-set/saveSetFiles";

/** Whether fields are selected while a form is being designed. */
export function useHasSelectedFields(): boolean {
  return useDesign(({ isEditing, selected }) => isEditing && selected.length > 0);
}
