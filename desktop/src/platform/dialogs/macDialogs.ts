import { homedir } from "node:os";
import { basename, dirname } from "node:path";
import type { Dialogs, MessageBox } from "../desktopHost";
import type { RunTool } from "../system/helperPrograms";

const OSASCRIPT = "/usr/bin/osascript";

const ICONS: Record<MessageBox["kind"], string> = { info: "note", warning: "caution", error: "stop" };

/**
 * Shows one of the system's dialogs: its name and options come as arguments, never as a part of the script. A cancelled
 * dialog fails, and prints nothing.
 */
const SCRIPT = `function run([command, text]) {
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  const { message, folder, ...options } = JSON.parse(text);
  if (folder) options.defaultLocation = Path(folder);
  if (command === "displayDialog") return app.displayDialog(message, options).buttonReturned;
  const chosen = app[command](options);
  return JSON.stringify([].concat(chosen).map(String));
}`;

/** The native dialogs of macOS. */
export function macDialogs(run: RunTool): Dialogs {
  /** What the dialog gave; null when it was cancelled. */
  async function show(command: string, options: object, until?: AbortSignal): Promise<string | null> {
    const args = ["-l", "JavaScript", "-e", SCRIPT, command, JSON.stringify(options)];
    const { code, output } = await run(OSASCRIPT, args, undefined, until);
    return code === 0 ? output.replace(/\n$/, "") : null;
  }
  async function choose(command: string, options: object): Promise<string[]> {
    const chosen = await show(command, options);
    return chosen ? (JSON.parse(chosen) as string[]) : [];
  }
  return {
    async showMessage({ kind, title, message, detail, buttons, until, ...chosen }) {
      const { defaultButton = 0, cancelButton = buttons.length - 1 } = chosen;
      const options = {
        message: [message, detail].filter(Boolean).join("\n\n"),
        withTitle: title,
        withIcon: ICONS[kind],
        buttons: buttons.toReversed(), // the last one stands on the right, where the main one belongs
        defaultButton: buttons[defaultButton],
        ...(buttons.length > 1 && { cancelButton: buttons[cancelButton] }),
      };
      const pressed = await show("displayDialog", options, until);
      const button = pressed === null ? -1 : buttons.indexOf(pressed);
      return button >= 0 ? button : cancelButton;
    },
    openFiles({ title, folder = homedir(), filters, multiple = false }) {
      const ofType = filters.flatMap(({ extensions }) => extensions);
      return choose("chooseFile", {
        withPrompt: title,
        folder,
        multipleSelectionsAllowed: multiple,
        ...(ofType.length > 0 && !ofType.includes("*") && { ofType }),
      });
    },
    async saveFile({ title, path }) {
      // The dialog asks before it gives the name of a file that is there.
      const options = { withPrompt: title, folder: dirname(path), defaultName: basename(path) };
      return (await choose("chooseFileName", options))[0] ?? null;
    },
    async chooseFolder({ title, folder = homedir() }) {
      return (await choose("chooseFolder", { withPrompt: title, folder }))[0] ?? null;
    },
  };
}
