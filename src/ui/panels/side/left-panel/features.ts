/**
 * What the left panel shows whose code stands elsewhere. It comes `later`, when it is first shown.
 */
import { later } from "@app/ui/shell/frame/later";

/** src/ui/page-dialogs: the files attached to the drawing. */
export const AttachedFilesPanel = later(
  async () => (await import("@app/ui/page-dialogs/AttachedFilesPanel")).AttachedFilesPanel,
);
/** src/toolchest: the saved tools. */
export const ToolChestPanel = later(async () => (await import("@app/toolchest/panel")).ToolChestPanel);

export const DynamicStampList = later(async () => (await import("@app/ui/panels/stamps")).DynamicStampList);
export const ImageStampForm = later(async () => (await import("@app/ui/panels/stamps")).ImageStampForm);
