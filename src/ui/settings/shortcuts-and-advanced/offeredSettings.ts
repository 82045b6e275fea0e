import { isOffered } from "@app/state/isOffered";
import { type ViewerSetting, type ViewerSettingRow, viewerSettingRows } from "@app/state/viewer-store";

/** What a setting is about: it only shows where that is offered. */
const SUBJECTS: { readonly [setting in ViewerSetting]?: string } = {
  compareSync: "compare",
  fieldHighlight: "ribbon:forms",
};

/** The settings that have something to change. */
export function offeredSettings(): readonly ViewerSettingRow[] {
  return viewerSettingRows.filter(({ key }) => isOffered(SUBJECTS[key] ?? key));
}
