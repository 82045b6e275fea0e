/*
 * Offers what can be done with a snipped area: copy or download it as a picture, make a page of
 * it, or crop the page to it. The picked size and format go through setSnipOptions and are read
 * back from pageEditStore, so this bar keeps no state of its own. The commands are called without
 * the area or the options.
 */
import {
  clearSnip,
  copySnip,
  cropPageToSnip,
  downloadSnip,
  makePageFromSnip,
  setSnipOptions,
} from "@app/commands/content/picture-and-snip/snips";
import { pageEditStore, type SnippedArea } from "@app/commands/content/redaction-marks/pageEditStore";
import { sessionPermissions } from "@app/state/engine-access/sessionPermissions";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Segments } from "@app/widgets/field/choices";
import { ContentBar } from "./ContentBar";
import type { BarRule } from "./useBarPlace";

const SCALES = [
  { value: "screen", label: "Screen" },
  { value: "2x", label: "2x" },
  { value: "dpi300", label: "300 dpi" },
] as const;

const FORMATS = [
  { value: "png", label: "PNG" },
  { value: "jpeg", label: "JPEG" },
] as const;

/**
 * y grows downwards here, so y2 is the lower edge: an area that ends at 300 puts the bar at 308.
 */
const placeUnder: BarRule = ({ x1, y2 }) => ({ x: x1, y: y2 + 8 });

/** What becomes of the snipped area. */
export function SnipBar({ page, rect }: SnippedArea) {
  const isBusy = useStore(pageEditStore, ({ busy }) => busy !== null);
  const { scale, format } = useStore(pageEditStore, ({ snipOpt }) => snipOpt);
  // Saving counts as allowed when nothing is known of the permissions in front; only a plain false
  // forbids it.
  const maySave = useStore(sessionPermissions, ({ inFront }) => inFront?.saveCopy ?? true);
  // Covers copying and downloading, which take the picture out of the document. Making a page and
  // cropping wait only for a running edit, and Cancel stays enabled even then.
  const isOff = isBusy || !maySave;
  return (
    <ContentBar label="Snip" page={page} area={rect} rule={placeUnder} onEscape={clearSnip} isNext>
      <Segments label="Size" value={scale} choices={SCALES} onChange={(picked) => setSnipOptions({ scale: picked })} />
      <Segments
        label="Format"
        value={format}
        choices={FORMATS}
        onChange={(picked) => setSnipOptions({ format: picked })}
      />
      <i className="divider" />
      <BarButton icon="copy" label="Copy image" disabled={isOff} onClick={() => void copySnip()} />
      <BarButton
        icon="download"
        label={format === "jpeg" ? "Download JPEG" : "Download PNG"}
        disabled={isOff}
        onClick={() => void downloadSnip()}
      />
      <i className="divider" />
      <BarButton icon="insert" label="Make a new page" disabled={isBusy} onClick={() => void makePageFromSnip()} />
      <BarButton icon="crop" label="Crop page to this" disabled={isBusy} onClick={() => void cropPageToSnip()} />
      <BarButton icon="close" label="Cancel" onClick={clearSnip} />
    </ContentBar>
  );
}
