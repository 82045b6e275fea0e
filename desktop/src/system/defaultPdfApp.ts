import type { DefaultPdfChange, DefaultPdfStatus } from "@quorvel/core/bridge/shell";
import { DESKTOP_NAME } from "../platform/system/desktopEntry";
import type { SystemTool } from "./systemTools";

// The names under which the installers make the application known to the system.
const WIN_PROG_ID = "QuorvelPDF.Document";
const WIN_APP_EXE = "Quorvel PDF.exe";
const WIN_REGISTERED_NAME = "Quorvel PDF";
const LINUX_DESKTOP_FILE = `${DESKTOP_NAME}.desktop`;
const MAC_BUNDLE_ID = "com.quorvel.pdf";

const WIN_CHOICE_KEY = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\FileExts\\.pdf\\UserChoice";
const WIN_SETTINGS = "ms-settings:defaultapps";
const WIN_SETTINGS_AT_APP = `${WIN_SETTINGS}?registeredAppUser=${encodeURIComponent(WIN_REGISTERED_NAME)}`;
const PDF_MIME_TYPE = "application/pdf";

/** The system's name for the type of PDF files, and for a program that handles them in every way. */
const MAC_PDF_TYPE = "com.adobe.pdf";
const MAC_ALL_ROLES = "0xFFFFFFFF";
const MAC_READ_HANDLER = `ObjC.import("CoreServices");
const handler = $.LSCopyDefaultRoleHandlerForContentType($("${MAC_PDF_TYPE}"), ${MAC_ALL_ROLES});
handler ? ObjC.unwrap(ObjC.castRefToObject(handler)) : ""`;
const MAC_SET_HANDLER = `ObjC.import("CoreServices");
const status = $.LSSetDefaultRoleHandlerForContentType($("${MAC_PDF_TYPE}"), ${MAC_ALL_ROLES}, $("${MAC_BUNDLE_ID}"));
if (status !== 0) throw new Error("status " + status)`;

const UNSUPPORTED: DefaultPdfStatus = { supported: false, isDefault: false };
export const NOTHING_CHANGED: DefaultPdfChange = { ok: false, how: "none", isDefault: false };

/** What this needs of the system. */
export interface DefaultPdfSystem {
  readonly platform: NodeJS.Platform;
  /** The copy for Windows that is never installed. */
  readonly isPortable: boolean;
  /** Gives what the tool printed, or fails. */
  run(tool: SystemTool, args: string[]): Promise<string>;
  /** Makes the application known to a Linux desktop. */
  enterDesktop(): Promise<void>;
  /** Hands an address to the system. */
  open(url: string): Promise<void>;
}

/** Whether PDF files open in this application. */
export async function isDefaultPdfApp(system: DefaultPdfSystem): Promise<DefaultPdfStatus> {
  const read = (tool: SystemTool, ...args: string[]) => system.run(tool, args).catch(() => "");
  if (system.isPortable) return UNSUPPORTED;
  switch (system.platform) {
    case "win32": {
      // The key is missing until the person has chosen a program.
      const output = await read("reg.exe", "query", WIN_CHOICE_KEY, "/v", "ProgId");
      return { supported: true, isDefault: isOurProgId(parseProgId(output)) };
    }
    case "linux":
      return {
        supported: true,
        isDefault: isOurDesktopEntry(await read("xdg-mime", "query", "default", PDF_MIME_TYPE)),
      };
    case "darwin":
      return {
        supported: true,
        isDefault: isOurBundle(await read("osascript", "-l", "JavaScript", "-e", MAC_READ_HANDLER)),
      };
    default:
      return UNSUPPORTED;
  }
}

/**
 * Makes PDF files open in this application, after the person's click. On Windows only the person can do so: the
 * settings open there.
 */
export async function makeDefaultPdfApp(system: DefaultPdfSystem): Promise<DefaultPdfChange> {
  const how = system.isPortable ? "none" : await change(system).catch(() => "none" as const);
  if (how === "none") return NOTHING_CHANGED;
  return { ok: true, how, isDefault: (await isDefaultPdfApp(system)).isDefault };
}

async function change({ platform, run, open, enterDesktop }: DefaultPdfSystem): Promise<DefaultPdfChange["how"]> {
  switch (platform) {
    case "win32":
      await open(WIN_SETTINGS_AT_APP).catch(() => open(WIN_SETTINGS));
      return "settings";
    case "linux":
      await enterDesktop();
      await run("xdg-mime", ["default", LINUX_DESKTOP_FILE, PDF_MIME_TYPE]);
      return "set";
    case "darwin":
      await run("osascript", ["-l", "JavaScript", "-e", MAC_SET_HANDLER]);
      return "set";
    default:
      return "none";
  }
}

/** The program's name in what the registry tool prints, or "". */
function parseProgId(output: string): string {
  return /^[ \t]*ProgId[ \t]+REG_SZ[ \t]+(.*?)[ \t]*\r?$/im.exec(output)?.[1] ?? "";
}

/** The second form is what "Open with" writes for a program that was picked by hand. */
function isOurProgId(progId: string): boolean {
  return [WIN_PROG_ID, `Applications\\${WIN_APP_EXE}`].some((own) => own.toLowerCase() === progId.trim().toLowerCase());
}

/** Copies that install themselves add something to the name of the package's own entry. */
function isOurDesktopEntry(output: string): boolean {
  return /^quorvel-pdf(?:[-_.].*)?\.desktop$/i.test(output.trim());
}

function isOurBundle(output: string): boolean {
  return output.trim().toLowerCase() === MAC_BUNDLE_ID;
}
