import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import ICON from "../../../../public/favicon.svg?raw";
import { ownStart, type StartCommand } from "./startAgain";

/** The name by which Linux desktops know the application. Its windows carry it too. */
export const DESKTOP_NAME = "quorvel-pdf";

/**
 * Makes an application that no package installed known to a Linux desktop: what it is called, its icon, and how it opens
 * a drawing.
 */
export async function writeDesktopEntry(
  title: string,
  start: StartCommand = ownStart(),
  settings = process.env,
): Promise<void> {
  const ownFolder = settings.XDG_DATA_HOME || join(homedir(), ".local", "share");
  const shared = (settings.XDG_DATA_DIRS || "/usr/local/share:/usr/share").split(":");
  const entry = join("applications", `${DESKTOP_NAME}.desktop`);
  if (shared.some((folder) => existsSync(join(folder, entry)))) return;

  const icon = join(ownFolder, "icons", "hicolor", "scalable", "apps", `${DESKTOP_NAME}.svg`);
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${title}`,
    `Exec=${[start.program, ...start.args].map(quote).join(" ")} %F`,
    `Icon=${escapeValue(icon)}`,
    `StartupWMClass=${DESKTOP_NAME}`,
    "MimeType=application/pdf;",
    "Categories=Office;Graphics;",
  ];
  for (const [path, text] of [[icon, ICON] as const, [join(ownFolder, entry), `${lines.join("\n")}\n`] as const]) {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, text);
  }
}

/** One part of a command, whatever letters it holds. Some openers understand no quotes, so most parts have none. */
function quote(part: string): string {
  if (/^[\w/.:=+-]+$/.test(part)) return part;
  return escapeValue(`"${part.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`);
}

function escapeValue(text: string): string {
  return text.replaceAll("\\", "\\\\").replaceAll("\n", "\\n");
}
