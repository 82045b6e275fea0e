import "./chips-and-bars/chipsAndBars.css";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Icon } from "@app/widgets/Icon";
import { EachGuarded } from "@app/widgets/late-views/Guarded";
import { useDismiss } from "@app/widgets/popup/useDismiss";
import { useRef } from "react";
import { HelpHost } from "../help/HelpPanel";
import { MediaDialog } from "./chips-and-bars/MediaDialogs";
import { PresentationBar, ReadModeBar } from "./chips-and-bars/modeBars";
import { ShortcutSheet } from "./chips-and-bars/ShortcutSheet";
import { MarqueeBox, ViewChips } from "./chips-and-bars/ViewChips";
import { LinkDialog } from "./popups/LinkDialog";
import { LinkPopup } from "./popups/LinkPopup";
import { FileLinkConfirm, LinkConfirm } from "./popups/linkQuestions";
import { SheetMenu } from "./popups/SheetMenu";
import { TextPopup } from "./popups/TextPopup";

/** What answers to the sheet, or stands over the frame as a whole. Each view shows while its member of a store is set. */
export function SheetOverlays() {
  return (
    <section className="sheet-overlays" aria-label="Sheet">
      <EachGuarded>
        <ViewChips />
        <MarqueeBox />
        <TextPopup />
        <LinkPopup />
        <SheetMenu />
        <LinkDialog />
        <LinkConfirm />
        <FileLinkConfirm />
        <MediaDialog />
        <SoundPlayer />
        <ShortcutSheet />
        <HelpHost />
        <ReadModeBar />
        <PresentationBar />
      </EachGuarded>
    </section>
  );
}

/** Whoever clears the sound frees its bytes. */
function close(): void {
  const { audio } = viewerStore.get();
  if (audio) URL.revokeObjectURL(audio.url);
  viewerStore.set({ audio: null });
}

/** Plays a sound of the drawing. */
function SoundPlayer() {
  const clip = useRef<HTMLDivElement>(null);
  const audio = useViewerStore((state) => state.audio);
  // Tab leads to its controls.
  useDismiss(audio !== null, clip, (leaving) => leaving instanceof KeyboardEvent || close());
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
