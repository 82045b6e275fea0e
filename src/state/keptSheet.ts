import { keptText } from "@app/model/keptSetting";
import type { OpenedFile } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { idleMoment } from "@quorvel/core/events/idleMoment";
import { wait } from "@quorvel/core/events/wait";
import { isPlainObject } from "@quorvel/core/plainObject";
import { afterPaint, whileInSight } from "@quorvel/viewer/layers/page-overlays/moments";

/** A sheet that the page shows before the application does: the picture on its paper, in the box of the sheets' window. */
export interface SheetElements {
  readonly box: HTMLElement;
  readonly paper: HTMLElement;
  readonly pixels: HTMLCanvasElement;
}

/** What is kept of it. The first three are styles. */
interface SheetLook {
  readonly box: string;
  readonly paper: string;
  readonly picture: string;
  /** What the page must be like for it. */
  readonly page: string;
  readonly source: string;
}

/**
 * Where the application will show its first sheet. Six numbers in pixels: the page's width and height, and how far the
 * sheets' window is from its left, top, right and bottom edge.
 */
export const keptSheetPlace = keptText("quorvel.sheetPlace", (text) => text);

/** The application needs a while for itself before it has time to keep anything. */
const KEEPING_AFTER_MS = 3000;
/** By then the application has shown the drawing, or told why it can't. */
const LONGEST_MS = 5000;
/** The application waits for the picture. */
const LONGEST_DECODING_MS = 300;

let shown: { readonly digest: string; readonly element: HTMLElement } | null = null;

/** Shows the first sheet as the last start did. Settles when it is on the screen; at once when there is nothing to show. */
export async function showKeptSheet({ keptSheet, settings }: QuorvelDesktop): Promise<void> {
  const look = keptSheet && parseLook(keptSheet.look);
  if (!look || look.page !== pageNow(settings)) return;
  const [element, paper, picture] = [styled("div", look.box), styled("div", look.paper), styled("img", look.picture)];
  element.ariaHidden = "true";
  picture.src = look.source;
  paper.append(picture);
  element.append(paper);
  shown = { digest: keptSheet.digest, element };
  addEventListener("resize", endKeptSheet);
  setTimeout(endKeptSheet, LONGEST_MS);
  // The browser decodes nothing for a window that is out of sight.
  await whileInSight((done) => {
    picture.decode().catch(endKeptSheet).then(done);
    setTimeout(done, LONGEST_DECODING_MS);
  });
  if (shown?.element !== element) return;
  document.body.append(element);
  await afterPaint();
}

/** Another sheet is on the screen, or something else. */
export function endKeptSheet(): void {
  shown?.element.remove();
  shown = null;
  removeEventListener("resize", endKeptSheet);
}

/** The file may have changed since the shell looked at it. */
export function checkKeptSheet({ state }: OpenedFile): void {
  if (shown && shown.digest !== state.digest) endKeptSheet();
}

/** Has the shell keep a sheet for the next start, unless it has it already. */
export async function keepSheet(
  { keptSheet, keepSheet: keep, settings }: QuorvelDesktop,
  { token, state }: OpenedFile,
  { box, paper, pixels }: SheetElements,
): Promise<void> {
  if (!box.isConnected) return;
  const { left, top, width, height } = paper.getBoundingClientRect();
  const { inset } = box.style;
  const colour = getComputedStyle(box).backgroundColor;
  const outer = box.getBoundingClientRect();
  const look = {
    box: `position:fixed;pointer-events:none;overflow:hidden;inset:${inset};background:${colour}`,
    paper: `position:absolute;overflow:hidden;background:#fff;left:${left - outer.left}px;top:${top - outer.top}px;width:${width}px;height:${height}px`,
    picture: `display:block;width:${pixels.style.width}`,
    page: pageNow(settings),
  };
  const former = keptSheet?.digest === state.digest ? parseLook(keptSheet.look) : null;
  if (former && (["box", "paper", "picture", "page"] as const).every((part) => former[part] === look[part])) return;
  const copy = await createImageBitmap(pixels);
  await wait(KEEPING_AFTER_MS);
  await idleMoment(250);
  const canvas = new OffscreenCanvas(copy.width, copy.height);
  canvas.getContext("2d")?.drawImage(copy, 0, 0);
  copy.close();
  const source = await dataAddress(await canvas.convertToBlob({ type: "image/png" }));
  keep(token, state, JSON.stringify({ ...look, source }));
}

function dataAddress(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

/** Whatever the place and the colours of the sheet hang on. */
function pageNow({ theme }: QuorvelDesktop["settings"]): string {
  const isDark = matchMedia("(prefers-color-scheme: dark)").matches;
  return JSON.stringify([innerWidth, innerHeight, devicePixelRatio, isDark, theme, keptSheetPlace.get()]);
}

function parseLook(text: string): SheetLook | null {
  const look: unknown = JSON.parse(text);
  const parts = ["box", "paper", "picture", "page", "source"];
  return isPlainObject(look) && parts.every((part) => typeof look[part] === "string")
    ? (look as unknown as SheetLook)
    : null;
}

function styled<Name extends "div" | "img">(name: Name, style: string): HTMLElementTagNameMap[Name] {
  const element = document.createElement(name);
  element.style.cssText = style;
  return element;
}
