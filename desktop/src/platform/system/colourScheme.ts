import { findProgram, type RunTool, runTool } from "./helperPrograms";

/** Whether the desktop is set to dark. */
export async function isDesktopDark(run: RunTool = runTool): Promise<boolean> {
  const gsettings = findProgram("gsettings");
  if (!gsettings) return false;
  const { output } = await run(gsettings, ["get", "org.gnome.desktop.interface", "color-scheme"]);
  return output.includes("prefer-dark");
}
