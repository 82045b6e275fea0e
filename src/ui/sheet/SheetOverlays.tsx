import "./chips-and-bars/chipsAndBars.css";
import { HelpHost } from "@app/ui/help";
import { EachGuarded } from "@app/ui/shell/frame/Guarded";
import { MediaDialog } from "./chips-and-bars/MediaDialogs";
import { PresentationBar, ReadModeBar } from "./chips-and-bars/modeBars";
import { ShortcutSheet } from "./chips-and-bars/ShortcutSheet";
import { SoundPlayer } from "./chips-and-bars/SoundPlayer";
import { MarqueeBox, ViewChips } from "./chips-and-bars/ViewChips";
import { FileLinkConfirm, LinkConfirm, LinkDialog, LinkPopup, SheetMenu, TextPopup } from "./popups";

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
