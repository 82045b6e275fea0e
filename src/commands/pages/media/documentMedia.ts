import { showToast } from "@app/state/app-store";
import type { EngineHandles } from "@app/state/engine-access";
import { viewerStore } from "@app/state/viewer-store";
import { messageOf } from "@quorvel/core/messageOf";
import type { MediaClip, PlayableMedia, SoundClip } from "@quorvel/editing/pages/files/mediaClips";
import { sess } from "../command-frame";
import { readThroughWorker } from "../workerClient";
import { type AttachedFile, readAttachedFiles, readDocumentScripts } from "./rendererReads";
import { soundToWav } from "./soundToWav";

interface CarriedMedia {
  readonly files: readonly AttachedFile[];
  readonly sounds: readonly SoundClip[];
  readonly clips: readonly MediaClip[];
}

/** With all their bytes, which the store doesn't hold. They go with the drawing. */
const carried = new WeakMap<EngineHandles["backend"], CarriedMedia>();

function carriedByFront(): CarriedMedia | undefined {
  const handles = sess().engineHandles();
  return handles ? carried.get(handles.backend) : undefined;
}

/** Lists what a drawing carries beside its sheets. What can't be read is left out. */
export async function refreshDocumentMedia({ backend, bytes }: EngineHandles): Promise<void> {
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
  if (sess().engineHandles()?.backend !== backend) return;
  carried.set(backend, { files, sounds, clips });
  viewerStore.set({
    media: {
      scripts,
      files: files.map(({ bytes: content, ...file }, index) => ({ ...file, size: content.length, index })),
      sounds: sounds.map(({ page, rect, index, name }) => ({ page, rect, index, name })),
      clips: clips.map(({ rect: _, playable, ...clip }) => ({ ...clip, playable: playable !== null })),
    },
  });
}

/** Opens the player on a sound of the drawing. */
export function playSoundClip(index: number): void {
  const clip = carriedByFront()?.sounds[index];
  if (!clip) return;
  try {
    const file = new Blob([soundToWav(clip.params, clip.samples)], { type: "audio/wav" });
    const { audio } = viewerStore.get();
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
  const clip = carriedByFront()?.clips[index];
  if (clip) sess().engineHandles()?.viewer.goToPage(clip.page);
}
