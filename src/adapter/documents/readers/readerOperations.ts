/*
 * Connects a `PreviewMarkupLister` to the adapter's state for one preview, so that its markups,
 * labels and search reach the rest of the app. The call starts the reading and returns a function
 * that takes everything down again. Without a viewer that function does nothing, so callers can
 * call it either way.
 */
import { hideMeasureCaption } from "@quorvel/annotations/measuring/labels/movedLabels";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { FileLooks } from "@quorvel/forms/fields/layer/fileLooks";
import { blobByteReader } from "@quorvel/pdf/files/byte-ranges/blobs";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import type { Adapter } from "../../engine/adapter";
import type { ReaderOperations } from "../../engine/innerOperations";
import { PreviewMarkupLister } from "./previewMarkupLister";

/** What is read of a drawing before it is open. */
export function readerOperations(adapter: Adapter): ReaderOperations {
  const { state } = adapter;
  return {
    listPreviewMarkups(preview) {
      const { viewer } = state;
      if (!viewer) return () => {};
      const lister = new PreviewMarkupLister({
        backend: preview.backend,
        viewer,
        // The backend's own ranged objects come first; the file itself is read as a blob only when
        // there are none.
        openReader: async () =>
          (await preview.backend.rangedObjects()) ?? RangedPdfReader.open(blobByteReader(preview.file)),
        display: (markup, isOwnLook) => (isOwnLook ? markup : hideMeasureCaption(markup)),
        reformat: (markup) => reformatted(adapter, markup),
        // Compared by identity: once another preview takes its place, late results of this one are
        // dropped.
        alive: () => state.preview === preview,
        listed(markups) {
          preview.listed = new Map(markups.map((markup) => [markup.id, markup]));
          adapter.publishPreview(markups);
        },
        labels: (labels) => adapter.previewLabels(preview.preview, labels),
      });
      const removeFields = viewer.addLayer(new FileLooks(preview.backend));
      lister.start();
      preview.search = (query, options) => lister.search(query, options);
      return () => {
        // Cleared first, so that no new search reaches a lister that is being disposed of.
        preview.search = null;
        removeFields();
        lister.dispose();
      };
    },
  };
}

/** A label that can't be worked out stays as it is. */
export function reformatted(adapter: Pick<Adapter, "labelWithCurrentUnits">, markup: Annotation): Annotation {
  if (!markup.measure) return markup;
  try {
    return adapter.labelWithCurrentUnits(markup);
  } catch {
    return markup;
  }
}
