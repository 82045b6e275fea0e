import { findProgram, runTool } from "./helperPrograms";

/** Whether the desktop is set to dark. */
export async function isDesktopDark(): Promise<boolean> {
  const gsettings = findProgram("gsettings");
  if (!gsettings) return false;
  const { output } = await runTool(gsettings, ["get", "org.gnome.desktop.interface", "color-scheme"]);
  return output.includes("prefer-dark");
}
