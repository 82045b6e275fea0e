import type { OpenedFile } from "@quorvel/core/bridge/files";

/** A drawing without a token has no file yet that it could be saved to. */
export type Drawing = Pick<OpenedFile, "name" | "bytes" | "token">;

type ShowDrawing = (drawing: Promise<Drawing>) => void;
let show: ShowDrawing = () => {};

/** Hands over the drawing that the application was started with, or the sample plan, and then each that is opened. */
export function followDrawings(showDrawing: ShowDrawing): void {
  show = showDrawing;
  window.addEventListener("dragover", (event) => {
    if (event.dataTransfer?.types.includes("Files")) event.preventDefault(); // it may be dropped
  });
  window.addEventListener("drop", (event) => {
    const file = event.dataTransfer?.files[0];
    if (!file) return;
    event.preventDefault();
    openFile(file);
  });
  const desktop = window.quorvelDesktop;
  desktop?.onOpen((drawing) => show(Promise.resolve(drawing)));
  if (desktop) desktop.ready();
  else show(servedDrawing());
}

/** Lets the person pick the next drawing. */
export function chooseDrawing(): void {
  const desktop = window.quorvelDesktop;
  if (desktop) {
    desktop.openDialog();
    return;
  }
  const field = document.createElement("input");
  field.type = "file";
  field.accept = ".pdf,application/pdf";
  field.addEventListener("change", () => field.files?.[0] && openFile(field.files[0]));
  field.click();
}

/** The desktop opens a file of the disk itself, so that it can be saved there. */
function openFile(file: File): void {
  if (!window.quorvelDesktop?.openPicked(file)) show(readFile(file));
}

async function readFile(file: File): Promise<Drawing> {
  return { token: "", name: file.name, bytes: new Uint8Array(await file.arrayBuffer()) };
}

async function servedDrawing(): Promise<Drawing> {
  const served = new URLSearchParams(location.search).get("drawing");
  const address = served?.startsWith("/drawings/") ? served : "/samples/sample-plan.pdf";
  const name = address.slice(address.lastIndexOf("/") + 1);
  const response = await fetch(address);
  if (!response.ok) throw new Error(`${name} could not be read.`);
  return { token: "", name, bytes: new Uint8Array(await response.arrayBuffer()) };
}
