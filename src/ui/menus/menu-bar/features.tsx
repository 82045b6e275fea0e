/**
 * What the menus show and open that stands elsewhere. What isn't built yet is a promise, a quiet answer, or a dialog that
 * shows nothing; whoever builds it hands it on here, a dialog so that it comes when it is first opened:
 * `export const SettingsDialog = later(async () => (await import("@app/ui/settings/settings-dialog")).SettingsDialog);`
 */
import { notBuilt } from "@quorvel/core/notBuilt";
import type { ComponentType } from "react";

const missing = () => null;

interface DialogProps {
  readonly onClose: () => void;
}

// The dialogs of the bar, each shown while it is open.

export const SettingsDialog: ComponentType<DialogProps & { readonly tab: string; readonly focus?: string }> = missing;
export const DocumentPropertiesDialog: ComponentType<DialogProps> = missing;
export const DestinationsDialog: ComponentType<DialogProps> = missing;
export const TakeoffImportDialog: ComponentType<DialogProps> = missing;
export const ArticlesDialog: ComponentType<DialogProps> = missing;

export {
  downloadMarkupsCsv,
  downloadMarkupsSummary,
  downloadMeasurementSummary,
  downloadWithMarkups,
  loadXfdfFile,
  saveMarkupsAsXfdf,
} from "@app/drawings/exporting";

export const openLightCopyDialog: () => void = notBuilt;

// src/markuplist/comments/commentPanelStore.ts
/** Whether the view hides every markup. */
export const useHideAll: () => boolean = () => false;

// src/ui/settings/profiles
interface ProfileBook {
  /** The id of the active one. */
  readonly active: string;
  readonly profiles: readonly { readonly id: string; readonly name: string }[];
}
const NO_PROFILES: ProfileBook = { active: "", profiles: [] };
export const useProfiles: () => ProfileBook = () => NO_PROFILES;
/** Whether the window no longer looks as the active profile says. */
export const useLayoutModified: () => boolean = () => false;
export const switchProfile: (id: string) => void = notBuilt;

// src/commands/drawing-set/open-set
export const openAsSet: () => void = notBuilt;
export const openSetFilePicker: () => void = notBuilt;
export const saveSetFile: () => void = notBuilt;
export const saveSetFiles: () => Promise<number> = notBuilt;
export const useIsSetOpen: () => boolean = () => false;

// src/measure/matchlines
export const startJoinSheets: () => void = notBuilt;
export const rebuildMatchlines: () => void = notBuilt;

// src/forms: whether fields are selected while a form is being designed
export const useHasSelectedFields: () => boolean = () => false;
