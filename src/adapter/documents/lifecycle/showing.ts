/*
 * Brings drawings to the front, opens them in advance and leaves them again. The ways in meet in
 * shownFile, which reuses what is open already, from state.ahead or the adopted preview, before it
 * opens the content anew. Whoever takes a file out of the state has to hand it to bringToFront or
 * drop it, or the renderer would keep it. Waits are followed by a look at the turn or signal,
 * because the user may have moved on to something else.
 */
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { type Drawing, makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import type { Turn } from "@app/state/drawing/turns";
import type { LifecycleOperations, ShowOptions } from "@app/state/engine-access/operations/lifecycle";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { Adapter } from "../../engine/adapter";
import { beforeLeaving, drawFirst, leaveFor } from "./arriving";
import { assertWanted, bringToFront, leaveFront } from "./bringToFront";
import { dropFirstBytes, openAhead } from "./bytesAhead";
import { lossText, type ReadableBytes, readableBytes } from "./fileBytes";
import { closePreview, dropFile, takePreview } from "./previews";
import { openShownFile, type ShownFile } from "./shownFile";
import { ShownStill, stillFor } from "./stills";

type ShowingOperations = Pick<
  LifecycleOperations,
  "showDrawing" | "openAhead" | "prepareDrawing" | "dropFirstBytes" | "leaveDrawing" | "open" | "close"
>;

export function showingOperations(adapter: Adapter): ShowingOperations {
  return {
    async showDrawing(drawing, turn, options = {}) {
      const { name } = drawing;
      const { signal } = options;
      let still: ShownStill | null = null;
      // An adopted preview stays on the screen, so there is nothing to leave, no loading phase and
      // no still.
      if (!options.adoptPreview) {
        await adapter.leaveDrawing(turn);
        assertWanted(turn, signal);
        const { ahead } = adapter.state;
        // The same content has been opened ahead for this very drawing, so the switch goes without
        // a loading phase.
        const isUnnoticed = ahead?.isSameDrawing && ahead.content === contentOf(drawing);
        if (!isUnnoticed) {
          const { zoom } = drawing.view ?? appStore.get();
          appStore.set({ doc: { phase: "loading", name, error: null, pages: [] }, zoom });
          still = new ShownStill(adapter.state.viewer, drawing);
        }
      }
      try {
        const shown = await shownFile(adapter, contentOf(drawing), name, turn, options);
        await bringToFront(adapter, { ...shown, drawing }, turn, signal);
        if (adapter.state.viewer) still?.layOnPages(adapter.state.viewer);
      } catch (error) {
        still?.end();
        // Throws for a drawing that was given up, before the error phase could replace what is
        // shown now.
        assertWanted(turn, signal); // whoever gave it up shows something else
        appStore.set({ doc: { phase: "error", name, error: (error as Error).message, pages: [] } });
        throw error;
      }
    },

    async openAhead(coming, turn) {
      try {
        const content = contentOf(coming);
        // Unlike prepareDrawing, this enters the state only once it is open, and a turn that ended
        // meanwhile drops it, as nobody would take it.
        const shown = await shownFile(adapter, content, coming.name, turn, {});
        if (turn.isOver) await dropFile(adapter, shown);
        else adapter.state.ahead = { content, opening: Promise.resolve(shown), isSameDrawing: true };
      } catch {
        // Showing it tells why.
      }
    },

    async prepareDrawing(drawing, turn) {
      try {
        const content = contentOf(drawing);
        const opening = shownFile(adapter, content, drawing.name, turn, {});
        // By now shownFile has run up to its first wait and cleared the earlier entry, so this one
        // isn't dropped by it. The promise goes in unfinished, and showing the drawing joins the
        // same opening.
        adapter.state.ahead = { content, opening, isSameDrawing: false };
        const isPictured = stillFor(drawing) !== null;
        // With a still there is a picture to show at once, so the first sheet needn't be drawn
        // beforehand.
        await beforeLeaving(isPictured ? opening : opening.then((shown) => drawFirst(adapter, shown, drawing)));
      } catch {
        // Showing it tells why.
      }
      return () => dropAhead(adapter);
    },

    dropFirstBytes,

    async open(given, name, turn, options = {}) {
      const { signal, draftKey, adoptPreview } = options;
      const { viewer } = adapter.state;
      const previewed = adoptPreview ? viewer : null;
      // Read before the preview is taken or dropped below. The viewer counts from 0: currentPage 4
      // becomes page 5.
      const page = options.page ?? (previewed ? previewed.currentPage + 1 : 1);
      const view = options.view ?? previewed?.view;
      if (!adoptPreview && !adapter.state.doc) await adapter.leaveDrawing(turn); // a preview may be there
      const { readable, shown } = await shownBytes(adapter, given, name, turn, options);
      // Looked at after the wait: if the drawing in front has gone meanwhile, this one comes to
      // the front after all.
      const isBehind = options.isBehind === true && adapter.state.doc !== null;
      if (!isBehind) await leaveFor(adapter, shown, turn, { page, view, signal });
      const pageIds = newPageIds(shown.backend.pageCount);
      const drafts = draftKey ? [{ key: draftKey, pageIds }] : [];
      const drawing = makeDrawing({ ...options, ...readable, name, page, view, pageIds, drafts });
      // The file was opened for its page count; the drawing keeps the readable bytes.
      if (isBehind) await dropFile(adapter, shown);
      else await bringToFront(adapter, { ...shown, drawing }, turn, signal);
      const loss = lossText(name, readable);
      if (loss) showToast(loss, "error");
      return drawing;
    },

    async leaveDrawing(turn, signal) {
      const { preview } = adapter.state;
      await leaveFront(adapter, turn, signal);
      // Leaving takes time, and a new preview may have come up by then: only the one that was
      // there at the start is closed.
      if (!turn.isOver && preview === adapter.state.preview) await closePreview(adapter);
    },
    close: (turn) => adapter.leaveDrawing(turn),
  };
}

function contentOf({ bytes, file }: Pick<Drawing, "bytes" | "file">): Uint8Array | BlobLike {
  // Gives the held object itself and no copy, since shownFile recognises content by identity.
  const content = bytes ?? file;
  if (!content) throw new Error("the drawing's bytes are not held and it has no file to read");
  return content;
}

/** Most files can be shown as they are: the renderer starts on them while that is still being found out. */
async function shownBytes(
  adapter: Adapter,
  given: Uint8Array,
  name: string,
  turn: Turn,
  options: ShowOptions,
): Promise<{ readonly readable: ReadableBytes; readonly shown: ShownFile }> {
  const { signal, adoptPreview } = options;
  assertShowable(adapter, turn, signal);
  // With a preview to adopt there may be no need of a second opening.
  const ahead = adoptPreview ? null : openAhead(given, name, signal);
  try {
    const readable = await readableBytes(given, name, signal);
    assertWanted(turn, signal);
    // The same object back means that nothing had to be changed, so the early opening shows the
    // right bytes.
    if (ahead && readable.bytes === given) return { readable, shown: await ahead.take() };
    ahead?.drop(); // it may show less, or more, than what is left of the file
    return { readable, shown: await shownFile(adapter, readable.bytes, name, turn, options) };
  } catch (error) {
    ahead?.drop();
    throw error;
  }
}

function assertShowable(adapter: Adapter, turn: Turn, signal?: AbortSignal): void {
  adapter.requireEngine("core", "viewer");
  if (!adapter.state.host) throw new Error("the drawing area is not on screen yet");
  assertWanted(turn, signal);
}

/** What is open already, where that shows the same: the preview, if it is to be kept, or what was opened ahead. */
async function shownFile(
  adapter: Adapter,
  content: Uint8Array | BlobLike,
  name: string,
  turn: Turn,
  { signal, adoptPreview }: ShowOptions,
): Promise<ShownFile> {
  assertShowable(adapter, turn, signal);
  const { ahead } = adapter.state;
  if (ahead?.content === content) {
    // Cleared before it is handed out, so that only one caller gets the file. It may still be
    // opening, or fail for that caller.
    adapter.state.ahead = null;
    return ahead.opening;
  }
  dropAhead(adapter);
  const preview = adoptPreview ? takePreview(adapter) : null;
  if (preview) {
    // A file must be the very object previewed; for bytes the backend decides whether it can go on
    // with them.
    const isSame = content instanceof Uint8Array ? await preview.backend.adoptBytes(content) : content === preview.file;
    if (isSame && !signal?.aborted) return preview;
    // The preview has left the state already, so nobody else would close it.
    await dropFile(adapter, preview);
    assertWanted(turn, signal);
  }
  return openShownFile(content, { name, signal });
}

function dropAhead(adapter: Adapter): void {
  const { ahead } = adapter.state;
  adapter.state.ahead = null;
  // An opening still under way is dropped when it finishes, and the caller doesn't wait for that.
  ahead?.opening.then((file) => dropFile(adapter, file)).catch(() => {}); // it wasn't opened at all
}
