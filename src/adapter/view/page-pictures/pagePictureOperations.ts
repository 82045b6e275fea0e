/*
 * Puts the page picture operations together and draws thumbnails. A thumbnail is rendered first,
 * its markups are painted on a copy, and the finished picture reaches the visible canvas in one
 * step without a wait in between.
 */
import { onOtherDrawing } from "@app/state/drawing/front";
import type { PagePictureOperations } from "@app/state/engine-access/operations/pagePictures";
import { DataImageCache } from "@quorvel/viewer/painting/paintImage";
import type { Adapter } from "../../engine/adapter";
import type { InnerPagePictureOperations } from "../../engine/innerOperations";
import { bulkOperations } from "./bulkMarkers";
import { greyPicture, thumbnailPage } from "./pageRenders";
import { thumbMarkOperations } from "./thumbMarks";
import { drawThumbnailMarkups } from "./thumbnailMarkups";

/** Pictures of pages, and markups that are added in bulk. */
export function pagePictureOperations(adapter: Adapter): PagePictureOperations & InnerPagePictureOperations {
  const { state } = adapter;
  // One cache serves the thumbnails of this adapter, and is told when another drawing comes to the
  // front.
  const pictures = new DataImageCache(() => adapter.markAllThumbs());
  onOtherDrawing(() => pictures.leaveDrawing());
  return {
    ...thumbMarkOperations(adapter),
    ...bulkOperations(adapter),

    renderPageGray49: async (page, zoom) => greyPicture(adapter.needDoc().backend, page - 1, zoom),

    async renderThumbnail(pageNumber, canvas, width, { markups = false, reusePage = false } = {}) {
      const open = adapter.needDoc();
      const page = pageNumber - 1;
      const picture = await thumbnailPage(open, page, canvas, width, { keep: markups, reuse: reusePage });
      const context = canvas.getContext("2d");
      if (!picture || !context) return;
      // Another drawing may be opened during the waits, so this is asked again after the markups
      // are drawn.
      const isShown = () => state.doc === open;
      let drawn = picture;
      if (markups && open.mk && isShown()) {
        // The thumbnail stays as it was until all markups are drawn.
        const copy = document.createElement("canvas");
        // Painting on a copy also leaves `picture` itself free of markups.
        Object.assign(copy, { width: picture.width, height: picture.height });
        copy.getContext("2d")?.drawImage(picture, 0, 0);
        await drawThumbnailMarkups(adapter, open, page, copy, width, pictures);
        if (!isShown()) return;
        // `drawImage` carries over pixels alone, so the data attributes set on the copy are moved
        // by hand.
        Object.assign(canvas.dataset, copy.dataset);
        drawn = copy;
      }
      // Setting a canvas size, even to the same value, wipes it and resets its state, hence the
      // comparison.
      if (canvas.width !== picture.width) canvas.width = picture.width;
      if (canvas.height !== picture.height) canvas.height = picture.height;
      canvas.style.aspectRatio = String(picture.width / picture.height);
      // When the size stayed the same, an old transform could still shift the clearing and the
      // drawing.
      context.resetTransform();
      context.clearRect(0, 0, canvas.width, canvas.height);
      context.drawImage(drawn, 0, 0);
    },
  };
}
