/**
 * What the left panel shows that stands elsewhere. A view that isn't built yet is null, and nothing leads to it; whoever
 * builds it hands it on here: `export const AttachedFilesPanel = later(async () => (await import("…")).AttachedFilesPanel);`
 */
import type { ComponentType } from "react";

/** src/ui/page-dialogs: the files attached to the drawing. */
export const AttachedFilesPanel: ComponentType | null = null;
/** src/toolchest: the saved tools. */
export const ToolChestPanel: ComponentType | null = null;

interface DynamicStampListProps {
  /** The subject that stamps get now. */
  readonly chosen: string;
  readonly onPick: (subject: string) => void;
}
/** src/ui/panels/stamps: stamps that fill in names and dates, and pictures as stamps. */
export const DynamicStampList: ComponentType<DynamicStampListProps> | null = null;
export const ImageStampForm: ComponentType | null = null;
