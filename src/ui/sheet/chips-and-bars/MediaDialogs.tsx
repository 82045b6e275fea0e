/*
 * Shows one of three dialogs, for the scripts, attached files or media clips of a drawing, as
 * `dialog` in the viewer store says. The lists come from the store's `media`, joined by the field
 * scripts, while the bytes of a file or clip are looked up by index when a button is pressed. If
 * that lookup finds nothing, the press has no effect. A clip being played lives in an object URL
 * that the clips dialog owns and must release.
 */
import { attachedFileAt, goToClipPage, playableClipAt } from "@app/commands/pages/media/documentMedia";
import { mediaFileName } from "@app/commands/pages/media/mediaFileName";
import { openInNewTab } from "@app/drawings/tabs/drawingTabs";
import { useFieldScripts } from "@app/forms/fieldScripts";
import { frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { pageActions } from "@app/state/engine-access/pageActions";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import type { MediaClipRow, MediaFile, MediaScript } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { attempt } from "@app/ui/menus/attempt";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Icon } from "@app/widgets/Icon";
import { Notice } from "@app/widgets/notices";
import { useEffect, useState } from "react";

const KB = 1024;
const MB = KB * KB;

/**
 * MediaDialog renders from this field, so clearing it unmounts the open dialog and runs its
 * cleanup.
 */
const close = () => viewerStore.set({ dialog: null });

/** Lists what the drawing carries beside its sheets: scripts, files, or media clips. */
export function MediaDialog() {
  const dialog = useViewerStore((state) => state.dialog);
  const { scripts, files, clips } = useViewerStore(({ media }) => media);
  // Read on every render, even for the other dialogs, because a hook can't stand behind the early
  // returns below.
  const fieldScripts = useFieldScripts();
  if (dialog === "scripts") return <ScriptsDialog scripts={[...scripts, ...fieldScripts]} />;
  if (dialog === "files") return <FilesDialog files={files} />;
  if (dialog === "clips") return <MediaClipsDialog clips={clips} />;
  // The field is shared with other dialogs, for example "shortcuts" for the shortcut sheet, and
  // those are not drawn here.
  return null;
}

/**
 * The most characters of one script that are put on the page, which bounds the size of the
 * dialog's content.
 */
const MAX_SOURCE = 4000;

/**
 * A lone script starts unfolded; with two or more, each starts folded. The source goes in as React
 * text, so markup inside it is displayed and not interpreted.
 */
function ScriptsDialog({ scripts }: { readonly scripts: readonly MediaScript[] }) {
  return (
    <DialogShell title="Scripts in this PDF" onClose={close} wide>
      <p>Shown for review only. This viewer never runs them.</p>
      <div>
        {scripts.map(({ where, source, alerts }, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list stays as it was read
          <details key={place} className="script" open={scripts.length === 1}>
            <summary>
              {where}
              {alerts.length > 0 && <span className="quiet"> would show "{alerts[0]}"</span>}
            </summary>
            <pre>{source.slice(0, MAX_SOURCE)}</pre>
          </details>
        ))}
      </div>
    </DialogShell>
  );
}

/**
 * Every file can be saved, but Open is there only for a PDF, since it leads to a new drawing tab.
 */
function FilesDialog({ files }: { readonly files: readonly MediaFile[] }) {
  return (
    <DialogShell title="Files in this PDF" onClose={close}>
      <ul className="carried">
        {files.map(({ index, name, description, size, isPdf }) => (
          <li key={index}>
            <Icon name="file" />
            <span className="cut fill" title={description || name}>
              {name}
            </span>
            <span className="quiet">{roundedFileSize(size)}</span>
            {isPdf && <Button onClick={() => attempt("Opening the file", () => openFile(index))}>Open</Button>}
            <Button onClick={() => attempt("Saving the file", () => saveFile(index))}>Save</Button>
          </li>
        ))}
      </ul>
    </DialogShell>
  );
}

function openFile(index: number): void {
  const file = attachedFileAt(index);
  if (!file) return;
  // The file is already in hand here, so closing the dialog first doesn't disturb the opening.
  close();
  // This function returns before the tab is open, so `attempt` around it can't see a later
  // rejection. It has to be caught here.
  openInNewTab(file.bytes, file.name).catch((error) => reportEngineFailure("Opening the file", error));
}

function saveFile(index: number): void {
  const file = attachedFileAt(index);
  if (file)
    pageActions().downloadBlob(file.bytes, mediaFileName(file.name, ""), "application/octet-stream", frontDrawing());
}

/**
 * The mapped type asks for a label for each kind, so a new kind of clip won't compile until it has
 * one.
 */
const CLIP_KINDS: { readonly [kind in MediaClipRow["kind"]]: string } = {
  richMedia: "Rich media",
  screen: "Screen",
  movie: "Movie",
  "3d": "3D model",
};

/** "Movie, Video; page 2; flight.mp4, 3.1 MB" */
export function clipFacts({ kind, type, page, assets }: MediaClipRow): string {
  // A 3D model is named by its kind alone, even if it has a type.
  const what = type && kind !== "3d" ? `${CLIP_KINDS[kind]}, ${type}` : CLIP_KINDS[kind];
  const inside = assets.map(({ name, size }) => `${name}, ${roundedFileSize(size)}`);
  // Pages count from zero in the data and from one on screen: `page` 1 reads "page 2". Several
  // assets follow one another, split by semicolons.
  return [what, `page ${page + 1}`, ...(inside.length > 0 ? inside : ["no file inside"])].join("; ");
}

interface PlayedClip {
  /**
   * An object URL, which keeps the clip's bytes in memory until it is revoked.
   */
  readonly url: string;
  readonly name: string;
}

function MediaClipsDialog({ clips }: { readonly clips: readonly MediaClipRow[] }) {
  const [played, setPlayed] = useState<PlayedClip | null>(null);
  const [unplayable, setUnplayable] = useState<string | null>(null);
  // The cleanup runs when another clip takes over and when the dialog unmounts, so each URL is
  // revoked once its player is done with it. Before the first Play there is nothing to free.
  useEffect(() => (played ? () => URL.revokeObjectURL(played.url) : undefined), [played]);

  const play = ({ index, name }: MediaClipRow) => {
    const clip = playableClipAt(index);
    if (!clip) return;
    // canPlayType answers "maybe" or "probably" for what might work, and an empty string only for
    // a definite no. A refused clip sets the warning and leaves a clip that is already playing
    // alone.
    if (document.createElement("video").canPlayType(clip.mime) === "") {
      setUnplayable(clip.mime);
      return;
    }
    // The cast is for the type checker only: Blob wants bytes backed by a plain ArrayBuffer, and
    // nothing is converted.
    const file = new Blob([clip.bytes as Uint8Array<ArrayBuffer>], { type: clip.mime });
    setUnplayable(null);
    // Each press makes a new URL, which is also the video's React key. Pressing Play again on the
    // same clip therefore mounts a new player that starts from the beginning.
    setPlayed({ url: URL.createObjectURL(file), name });
  };
  return (
    <DialogShell title="Media in this PDF" onClose={close} wide>
      <p>Listed from the file. 3D models are listed only: there is no 3D viewer yet.</p>
      {unplayable && (
        <Notice
          tone="warn"
          text={`This browser cannot play ${unplayable}. Use Save and open the file in a media player.`}
        />
      )}
      {played && (
        // biome-ignore lint/a11y/useMediaCaption: it is played as the drawing holds it
        <video
          key={played.url}
          className="clip"
          src={played.url}
          aria-label={`Playing ${played.name}`}
          controls
          autoPlay
        />
      )}
      <ul className="carried" aria-label="Media clips">
        {clips.map((clip) => (
          <li key={clip.index}>
            <span className="fill">
              <span title={clip.assets.map(({ name }) => name).join(", ")}>{clip.name}</span>
              <span className="quiet">{clipFacts(clip)}</span>
            </span>
            <Button onClick={() => attempt("Going to the page", () => goToClip(clip.index))}>Go to page</Button>
            {clip.playable && (
              <>
                <Button onClick={() => attempt("Playing the clip", () => play(clip))}>Play</Button>
                <Button onClick={() => attempt("Saving the clip", () => saveClip(clip.index))}>Save</Button>
              </>
            )}
          </li>
        ))}
      </ul>
    </DialogShell>
  );
}

function goToClip(index: number): void {
  // The dialog would otherwise still cover the page that is being shown.
  close();
  goToClipPage(index);
}

function saveClip(index: number): void {
  const clip = playableClipAt(index);
  if (clip) pageActions().downloadBlob(clip.bytes, mediaFileName(clip.name, clip.mime), clip.mime, frontDrawing());
}

/** The size of a file that a drawing carries. Whole kilobytes are enough here, unlike in `formatFileSize`. */
export function roundedFileSize(bytes: number): string {
  // Below 1,024 the exact count is given: 1023 reads "1023 B".
  if (bytes < KB) return `${bytes} B`;
  // Units are steps of 1,024. 1,536 bytes are 1.5 KB and round to "2 KB"; 3,250,586 bytes divided
  // by 1,048,576 give "3.1 MB".
  return bytes < MB ? `${Math.round(bytes / KB)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}
