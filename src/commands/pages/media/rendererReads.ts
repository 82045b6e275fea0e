/*
 * Reads scripts and attached files from the renderer's document into plain lists for display.
 * Damaged parts are passed over: a failed call counts as nothing found, and the loops go on with
 * the next page or file. Each script is kept as source text, along with the texts that its alert
 * calls would show.
 */
import type { MediaScript } from "@app/state/viewer-store/viewerState";
import type { RendererDocument, ScriptActions } from "@quorvel/viewer/document/renderer/rendererLibrary";

/** Scripts are looked for on so many pages. */
const MAX_SCRIPT_PAGES = 200;

const TRIGGERS: ReadonlyMap<string, string> = new Map([
  ["OpenAction", "Document open"],
  ["WillClose", "Before closing"],
  ["WillSave", "Before saving"],
  ["DidSave", "After saving"],
  ["WillPrint", "Before printing"],
  ["DidPrint", "After printing"],
  ["PageOpen", "Page open"],
  ["PageClose", "Page close"],
]);

/** The scripts of a file, to be shown: nothing ever runs them. */
export async function readDocumentScripts(document: RendererDocument): Promise<MediaScript[]> {
  // The document's own scripts come first and have no page in their label; those of the pages
  // follow in page order.
  const scripts = scriptsIn(await document.getJSActions().catch(() => null), "");
  for (let number = 1; number <= Math.min(document.numPages, MAX_SCRIPT_PAGES); number++) {
    // Pages are asked for one after the other, by numbers from one. A page that fails to load adds
    // no scripts.
    const page = await document.getPage(number).catch(() => null);
    scripts.push(...scriptsIn((await page?.getJSActions().catch(() => null)) ?? null, `, page ${number}`));
  }
  return scripts;
}

function scriptsIn(actions: ScriptActions | null, place: string): MediaScript[] {
  // A trigger can have one text or a list of them, and wrapping and flattening makes both a list.
  // A trigger that isn't in the table is shown under its own name.
  return Array.from(actions ?? []).flatMap(([trigger, texts]) =>
    [texts]
      .flat()
      .filter((source) => source.trim() !== "")
      .map((source) => ({ where: `${TRIGGERS.get(trigger) ?? trigger}${place}`, source, alerts: alertTexts(source) })),
  );
}

/** A call with a text, or with options of which one is the text. */
const ALERT =
  /app\.alert\(\s*(?:\{[^}]{0,2000}?\bcMsg["']?\s*:\s*)?(?:"((?:\\.|[^"\\]){1,500})"|'((?:\\.|[^'\\]){1,500})')/gs;

/** What a script would tell people. */
export function alertTexts(source: string): string[] {
  // Escapes are undone in one pass, so an escaped backslash followed by n stays a backslash and an
  // n, and doesn't turn into a line break. Escapes other than quotes, backslash and n are left as
  // written.
  return Array.from(source.matchAll(ALERT), ([, double, single]) =>
    (double ?? single).replace(/\\(["'\\n])/g, (_, letter: string) => (letter === "n" ? "\n" : letter)),
  );
}

export interface AttachedFile {
  readonly name: string;
  readonly description: string;
  readonly bytes: Uint8Array;
  readonly isPdf: boolean;
}

export async function readAttachedFiles(document: RendererDocument): Promise<AttachedFile[]> {
  const attachments = await document.getAttachments().catch(() => null);
  const files: AttachedFile[] = [];
  for (const [key, { filename, description, content }] of attachments ?? []) {
    // Content that came with the listing is used as it is, and the renderer is asked just where
    // there is none. An empty array is still content, so an empty file stays in the list.
    const bytes = content ?? (await document.getAttachmentContent(key).catch(() => null));
    if (!bytes) continue;
    // The mark has to stand at the very start, with at least one byte after it.
    const isPdf = bytes.length > 5 && new TextDecoder().decode(bytes.subarray(0, 5)) === "%PDF-";
    files.push({ name: filename || key, description: description ?? "", bytes, isPdf });
  }
  return files;
}
