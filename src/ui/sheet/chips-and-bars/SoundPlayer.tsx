import { viewerStore } from "@app/state/viewer-store";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { BarButton } from "@app/widgets/bar-controls";
import { Icon } from "@app/widgets/icon";
import { useDismiss } from "@app/widgets/popup";
import { useRef } from "react";

/** Whoever clears the sound frees its bytes. */
function close(): void {
  const { audio } = viewerStore.get();
  if (audio) URL.revokeObjectURL(audio.url);
  viewerStore.set({ audio: null });
}

/** Plays a sound of the drawing. */
export function SoundPlayer() {
  const clip = useRef<HTMLDivElement>(null);
  const audio = useViewerStore((state) => state.audio);
  useDismiss(audio !== null, clip, close);
  if (!audio) return null;
  return (
    <div ref={clip} className="pop sound-clip" role="dialog" aria-label={`Sound clip ${audio.name}`}>
      <Icon name="sound" />
      <span className="cut">{audio.name}</span>
      {/* biome-ignore lint/a11y/useMediaCaption: it is played as the drawing holds it */}
      <audio key={audio.url} src={audio.url} controls autoPlay />
      <BarButton icon="close" label="Close" onClick={close} />
    </div>
  );
}
