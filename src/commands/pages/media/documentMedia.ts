/*
 * Keeps what a drawing carries beside its sheets: scripts, attached files, sounds and clips.
 * `refreshDocumentMedia` reads them once and holds them with their bytes, by the engine's backend;
 * `listDocumentMedia` then puts a light list without the bytes into the viewer store, with pages
 * as they are now. The functions that play or hand out an item go back from an index in that list
 * to what is held.
 */
import { pageWay } from "@app/drawings/drafts/pageWays";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import type { MediaScript } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { MediaClip, PlayableMedia, SoundClip } from "@quorvel/editing/pages/files/mediaClips";
import { readThroughWorker } from "../workerClient";
import { type AttachedFile, readAttachedFiles, readDocumentScripts } from "./rendererReads";
import { soundToWav } from "./soundToWav";

/**
 * Pages in `sounds` and `clips` are indexes into `pageIds`, and aren't changed when the drawing's
 * pages move.
 */
interface CarriedMedia {
  /** The drawing's pages when it was read. */
  readonly pageIds: readonly string[];
  readonly scripts: readonly MediaScript[];
  readonly files: readonly AttachedFile[];
  readonly sounds: readonly SoundClip[];
  readonly clips: readonly MediaClip[];
}

/** With all their bytes, which the store doesn't hold. They go with the drawing. */
const carried = new WeakMap<EngineHandles["backend"], CarriedMedia>();

function carriedByFront(): CarriedMedia | undefined {
  const handles = engineInFront().engineHandles();
  return handles ? carried.get(handles.backend) : undefined;
}

/** Lists what a drawing carries beside its sheets. What can't be read is left out. */
export async function refreshDocumentMedia({ backend, bytes }: EngineHandles): Promise<void> {
  // Taken before the waiting below, so that the ids belong to the pages as they were when the
  // reading began, even if some are moved meanwhile.
  const { pageIds = [] } = frontDrawing() ?? {};
  // Each read has its own fallback, so one that fails leaves an empty list and doesn't take the
  // others with it.
  const none = (error: unknown) => {
    console.warn("Something that the drawing carries could not be read:", error);
    return [];
  };
  const [scripts, files, sounds, clips] = await Promise.all([
    readDocumentScripts(backend.rendererDocument).catch(none),
    readAttachedFiles(backend.rendererDocument).catch(none),
    bytes ? readThroughWorker(bytes, "sounds").catch(none) : [],
    bytes ? readThroughWorker(bytes, "richMedia").catch(none) : [],
  ]);
  // Another drawing may have come to the front during the reads. The result is dropped then, as
  // the listing below is for the front one.
  if (engineInFront().engineHandles()?.backend !== backend) return;
  // This must come before the listing, which finds the media through this map.
  carried.set(backend, { pageIds, scripts, files, sounds, clips });
  listDocumentMedia();
}

/** To be called again when pages were moved or deleted: sounds and films go along with theirs. */
export function listDocumentMedia(): void {
  const media = carriedByFront();
  const drawing = frontDrawing();
  if (!media || !drawing) return;
  const { scripts, files, sounds, clips } = media;
  // The way leads from the pages at reading time straight to those of now, not from the last
  // listing. So a sound whose page was deleted can return after an undo.
  const way = pageWay(media.pageIds, drawing.pageIds);
  const placed = <Item extends { readonly page: PageIndex }>(items: readonly Item[]) =>
    items.map((item) => ({ ...item, page: way(item.page) })).filter(({ page }) => page >= 0);
  // A file's `index` is its position in the held array, which `attachedFileAt` expects. Bytes are
  // told just by their number, and a clip says whether it can be played without holding what is
  // played.
  viewerStore.set({
    media: {
      scripts,
      files: files.map(({ bytes: content, ...file }, index) => ({ ...file, size: content.length, index })),
      sounds: placed(sounds).map(({ page, rect, index, name }) => ({ page, rect, index, name })),
      clips: placed(clips).map(({ rect: _, playable, ...clip }) => ({ ...clip, playable: playable !== null })),
    },
  });
}

/** Opens the player on a sound of the drawing. */
export function playSoundClip(index: number): void {
  const clip = carriedByFront()?.sounds[index];
  if (!clip) return;
  try {
    // The conversion comes before the old address is revoked, so a sound that can't be converted
    // leaves the player as it was.
    const file = new Blob([soundToWav(clip.params, clip.samples)], { type: "audio/wav" });
    const { audio } = viewerStore.get();
    // A browser keeps the data behind an object URL until it is revoked, so each new sound would
    // otherwise add to the memory in use.
    if (audio) URL.revokeObjectURL(audio.url);
    viewerStore.set({ audio: { url: URL.createObjectURL(file), name: clip.name } });
  } catch (error) {
    const reason = messageOf(error);
    showToast(`That sound clip cannot be played: ${reason}`, "error");
  }
}

export function attachedFileAt(index: number): AttachedFile | null {
  return carriedByFront()?.files[index] ?? null;
}

export function playableClipAt(index: number): PlayableMedia | null {
  return carriedByFront()?.clips[index]?.playable ?? null;
}

export function goToClipPage(index: number): void {
  // The listed clip is used because its page is the present one; the held clip still has the page
  // from the reading. A clip whose page is gone isn't listed, and nothing happens.
  const clip = viewerStore.get().media.clips.find((listed) => listed.index === index);
  if (clip) engineInFront().engineHandles()?.viewer.goToPage(clip.page);
}
