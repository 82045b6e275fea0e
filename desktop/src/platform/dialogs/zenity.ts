import { homedir } from "node:os";
import { dirname, join } from "node:path";
import type { Dialogs, FileFilter, MessageBox } from "../desktopHost";
import type { RunTool } from "../system/helperPrograms";

/** Between the paths of a list: no path holds it. */
const SEPARATOR = "//";

const ICONS: Record<MessageBox["kind"], string> = {
  info: "dialog-information",
  warning: "dialog-warning",
  error: "dialog-error",
};

/** The native dialogs of Linux desktops, shown by zenity. */
export function zenityDialogs(zenity: string, runTool: RunTool): Dialogs {
  // A program can't be given a NUL, and the page may have put one into a name.
  const run = (args: string[], until?: AbortSignal) =>
    runTool(
      zenity,
      args.map((arg) => arg.replaceAll("\0", "")),
      undefined,
      until,
    );
  /** Other dialogs remember by themselves where something was chosen last. */
  let lastFolder = homedir();
  async function choose(args: string[]): Promise<string | null> {
    const { code, output } = await run(["--file-selection", ...args]);
    const chosen = code === 0 ? output.replace(/\n$/, "") : "";
    if (chosen) lastFolder = dirname(splitPaths(chosen)[0]);
    return chosen || null;
  }
  return {
    async showMessage(box) {
      const { code, output } = await run(messageArguments(box), box.until);
      if (code === 0) return acceptButton(box);
      const pressed = box.buttons.indexOf(output.trimEnd());
      return pressed >= 0 ? pressed : cancelButton(box);
    },
    async openFiles({ title, folder, filters, multiple }) {
      const chosen = await choose([
        `--title=${title}`,
        `--filename=${inside(folder ?? lastFolder)}`,
        ...(multiple ? ["--multiple", `--separator=${SEPARATOR}`] : []),
        ...filters.map(filterArgument),
      ]);
      return chosen ? splitPaths(chosen) : [];
    },
    saveFile: ({ title, path, filters }) =>
      choose([
        "--save",
        "--confirm-overwrite",
        `--title=${title}`,
        `--filename=${path}`,
        ...filters.map(filterArgument),
      ]),
    chooseFolder: ({ title, folder }) =>
      choose(["--directory", `--title=${title}`, `--filename=${inside(folder ?? lastFolder)}`]),
  };
}

function messageArguments(box: MessageBox): string[] {
  const text = [box.message, box.detail].filter(Boolean).join("\n\n");
  const shared = [`--title=${box.title}`, `--text=${text}`, "--no-markup", "--width=420"];
  if (box.buttons.length === 1) return [`--${box.kind}`, ...shared, `--ok-label=${box.buttons[0]}`];
  const accept = acceptButton(box);
  const cancel = cancelButton(box);
  const others = box.buttons.filter((_, index) => index !== accept && index !== cancel);
  return [
    "--question",
    ...shared,
    `--icon-name=${ICONS[box.kind]}`,
    `--ok-label=${box.buttons[accept]}`,
    `--cancel-label=${box.buttons[cancel]}`,
    ...(box.defaultButton === cancel ? ["--default-cancel"] : []),
    ...others.map((label) => `--extra-button=${label}`),
  ];
}

/** The default button; where that one cancels, the first of the others. */
function acceptButton(box: MessageBox): number {
  const { defaultButton = 0, buttons } = box;
  if (buttons.length === 1 || defaultButton !== cancelButton(box)) return defaultButton;
  return defaultButton === 0 ? 1 : 0;
}

function cancelButton({ cancelButton, buttons }: MessageBox): number {
  return cancelButton ?? buttons.length - 1;
}

/** A path that ends in a separator opens the folder; without one the folder would be chosen in its parent. */
function inside(folder: string): string {
  return join(folder, "/");
}

function filterArgument({ name, extensions }: FileFilter): string {
  const patterns = extensions.map((extension) =>
    extension === "*" ? "*" : `*.${extension.replace(/[a-z]/gi, eitherCase)}`,
  );
  return `--file-filter=${name} | ${patterns.join(" ")}`;
}

function eitherCase(letter: string): string {
  return `[${letter.toLowerCase()}${letter.toUpperCase()}]`;
}

/** Each path begins with a slash, so a separator is only where one follows it. */
function splitPaths(list: string): string[] {
  return list.split(/\/\/(?=\/)/);
}
