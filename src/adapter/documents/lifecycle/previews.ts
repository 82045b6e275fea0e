/*
 * Shows a file before a drawing exists for it, then either hands the opened file on to a drawing
 * or closes it. The operations share state.preview: code that has waited compares it with the file
 * it began with, since another may have come to the front meanwhile. openPreview goes through
 * openFilePreview with a file read from the server by ranges, and openLazyFile passes the backend
 * that is already open to the drawing. takePreview only takes the preview out of the state;
 * dropFile ends its reading and its renderer document.
 */
import { appStore } from "@app/state/app-store/appStore";
import { withPageLabels } from "@app/state/app-store/pageLabels";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import type { LifecycleOperations, Preview } from "@app/state/engine-access/operations/lifecycle";
import { readerAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { HttpRangeReader } from "@quorvel/pdf/files/byte-ranges/httpRangeReader";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { LAZY_OPEN_MIN_BYTES } from "@quorvel/viewer/rendering/memoryBudget";
import type { Adapter } from "../../engine/adapter";
import type { InnerLifecycleOperations } from "../../engine/innerOperations";
import type { OpenPreview } from "../../engine/openPreview";
import { fileIdentityKeys, rememberPassword, trailerIdBytes } from "../protectedOpening";
import { leaveFor } from "./arriving";
import { awaitFirstPaint } from "./awaitFirstPaint";
import { assertWanted, bringToFront } from "./bringToFront";
import { staysOnDisk } from "./fileByParts";
import { wholeBytes } from "./fileBytes";
import { sheetRecords } from "./sheets";
import { openShownFile, type ShownFile } from "./shownFile";
import { budgetFor, viewerOf } from "./viewerOf";

type PreviewOperations = Pick<LifecycleOperations, "openFilePreview" | "openPreview" | "openLazyFile"> &
  Pick<InnerLifecycleOperations, "previewLabels">;

/** How long the whole file waits for the first page. */
const FIRST_PAGE_MS = 20_000;
const LABELS_PAUSE_MS = 250;
/**
 * With the first look made at once, 40 tries have 39 pauses of 250 ms between them: labels are
 * given up after about 9.75 seconds, without an error.
 */
const LABELS_TRIES = 40;

export function previewOperations(adapter: Adapter): PreviewOperations {
  const { state } = adapter;
  return {
    async openFilePreview(file, name, turn, { signal } = {}) {
      adapter.requireEngine("core", "viewer");
      const viewer = viewerOf(adapter);
      await closePreview(adapter);
      let password: string | null = null;
      // Kept until bytes() has the whole file, because the keys it is remembered under are worked
      // out from the bytes.
      const onPassword = (typed: string) => {
        password = typed;
      };
      const shown = await openShownFile(file, { name, signal, onPassword });
      const preview: Preview = {
        pages: sheetRecords(shown.backend),
        async bytes() {
          await awaitFirstPaint(viewer, FIRST_PAGE_MS);
          // Compares the object and not the file, so the same file previewed anew counts as
          // another preview. opened is declared further down, but is set before anyone gets hold
          // of this method.
          const isShown = () => state.preview === opened;
          const reading = isShown() ? wholeBytes(shown.source ?? file) : null;
          // A reading error counts only while the preview is shown. After that it becomes
          // undefined and ends in the error for a closed preview.
          const bytes = await reading?.catch((error) => {
            if (isShown()) throw error;
          });
          if (!bytes || !isShown()) throw new Error("the preview was closed");
          if (password !== null) rememberPassword(await fileIdentityKeys(bytes, trailerIdBytes(bytes)), password);
          // A second call of bytes() then has nothing to remember.
          password = null;
          return bytes;
        },
      };
      const opened: OpenPreview = {
        ...shown,
        preview,
        file,
        listed: new Map(),
        stop: null,
        search: null,
        searchHits: [],
      };
      await leaveFor(adapter, shown, turn, { signal });
      // No state holds the file yet, so closePreview couldn't find it: it has to be dropped here
      // before assertWanted throws.
      if (turn.isOver || signal?.aborted) await dropFile(adapter, opened);
      assertWanted(turn, signal);
      // Set before the viewer's wait, so whoever closes the preview during that wait finds it.
      state.preview = opened;
      budgetFor(viewer, file.size);
      await viewer.open(shown.backend);
      viewer.setRotation(0); // the drawing before may have been turned
      viewer.fit("page");
      // Big ranges have been on hold since the renderer opened the file; they may be read once the
      // viewer has it.
      shown.releaseRanges();
      return preview;
    },

    async openPreview(address, name, turn, { markupCount = 0, signal } = {}) {
      const preview = await adapter.openFilePreview(await webFile(address, signal), name, turn, { signal });
      const opened = state.preview;
      // takePreview calls stop, so the listing ends when the preview is closed or becomes a
      // drawing.
      if (opened && markupCount > 0) opened.stop = adapter.listPreviewMarkups(opened, markupCount);
      return preview;
    },

    // Gives null when the file can't be kept on disk as it is or is no longer the one previewed;
    // nothing has been taken or changed by then.
    async openLazyFile(file, name, turn, { beforeOpen, ...options } = {}) {
      const drawingOf = ({ backend }: ShownFile) => {
        // The draft gets the same ids as the drawing, so both speak of the same pages.
        const pageIds = newPageIds(backend.pageCount);
        const drafts = options.draftKey ? [{ key: options.draftKey, pageIds }] : [];
        return makeDrawing({ ...options, name, file, pageIds, drafts });
      };
      const stays = async () => file.size >= LAZY_OPEN_MIN_BYTES && (await staysOnDisk(file));
      if (options.isBehind && state.doc) {
        if (!(await stays())) return null;
        // Opened for its page count alone and closed again, while the drawing in front stays.
        const unseen = await openShownFile(file, { name, signal: options.signal });
        await dropFile(adapter, unseen);
        return drawingOf(unseen);
      }
      const opened = state.preview;
      const isShown = () => opened !== null && state.preview === opened && opened.file === file;
      // Asked twice, because the preview can be replaced while stays() is waiting.
      if (!opened || !isShown() || !(await stays()) || !isShown()) return null;
      assertWanted(turn, options.signal);
      beforeOpen?.();
      // Empties the state without closing anything: the open backend goes on to the drawing.
      takePreview(adapter);
      const drawing = drawingOf(opened);
      await bringToFront(adapter, { ...opened, drawing }, turn, options.signal);
      return drawing;
    },

    previewLabels(preview, labels) {
      let tries = 0;
      const label = () => {
        if (state.preview?.preview !== preview) return;
        const { doc } = appStore.get();
        // The store may not list this preview's pages yet; labels for 12 pages wait until 12 are
        // there.
        if (doc.phase === "preview" && doc.pages.length === labels.length)
          appStore.set({ doc: withPageLabels(doc, labels) });
        else if (++tries < LABELS_TRIES) setTimeout(label, LABELS_PAUSE_MS);
      };
      label();
    },
  };
}

/** A file of which the server gives parts. */
async function webFile(address: string, signal?: AbortSignal): Promise<BlobLike> {
  const response = await fetch(address, { signal });
  // Only the headers are wanted; without this the whole file would go on loading.
  void response.body?.cancel();
  const { headers } = response;
  // With a content encoding, Content-Length would count the encoded bytes and not those of the
  // file.
  const isRanged = headers.get("Accept-Ranges") === "bytes" && !headers.has("Content-Encoding");
  const size = response.ok && isRanged ? Number(headers.get("Content-Length")) : 0;
  // Written this way round to refuse NaN as well as 0, which a missing header gives.
  if (!(size > 0)) throw new Error("the server gives no parts of the file");
  const tag = headers.get("ETag");
  // A server gives no part of a file that has changed since. Weak tags tell nothing of the bytes.
  return readerAsBlob(new HttpRangeReader(address, size, tag?.startsWith('"') ? { headers: { "If-Range": tag } } : {}));
}

/** The preview stays on the screen, for the drawing that is made of it. */
export function takePreview({ state }: Adapter): OpenPreview | null {
  const { preview } = state;
  state.preview = null;
  preview?.stop?.();
  return preview;
}

export async function closePreview(adapter: Adapter): Promise<void> {
  // The state is empty before the first wait, so a second call meanwhile doesn't close the same
  // file twice.
  const preview = takePreview(adapter);
  if (preview) await dropFile(adapter, preview);
}

/** Closes a file that the renderer has open for no drawing, and takes it off the screen if it is there. */
export async function dropFile({ state }: Adapter, { source, backend }: ShownFile): Promise<void> {
  // Comes first: a read that fails from here on is neither tried again nor reported to the user as
  // a lost file.
  source?.close();
  if (state.viewer?.document === backend) await state.viewer.close();
  void backend.destroy().catch((error) => console.warn("A file didn't close well:", error));
}
