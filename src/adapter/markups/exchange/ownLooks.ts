/*
 * Keeps markups looking as their PDF draws them, through a picture cache that belongs to one open
 * drawing and serves the viewer while that drawing is in front. Attaching always disposes the
 * previous cache first. Reattaching reads the file again, completes the drawing's look records and
 * then attaches. The other operations ask the cache whether a markup still has its own look, to
 * decide about its caption or to filter it out.
 */
import type { FoundLook } from "@app/state/drawing/drawing";
import { hideMeasureCaption } from "@quorvel/annotations/measuring/labels/movedLabels";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import { type MarkupWithAppearance, OwnLookCache } from "../../documents/readers/ownLookPictures";
import { drawAppearances } from "../../documents/readers/previewMarkupLister";
import type { Adapter } from "../../engine/adapter";
import type { InnerExchangeOperations } from "../../engine/innerOperations";
import type { OpenDrawing } from "../../engine/openDrawing";

type LookOperations = Pick<
  InnerExchangeOperations,
  "attachOwnLooks" | "reattachOwnLooks" | "displayed" | "withoutOwnLooks"
>;

/** The markups that are drawn as their file draws them, until somebody changes them. */
export function lookOperations(adapter: Adapter): LookOperations {
  const { state } = adapter;
  return {
    attachOwnLooks(open, appearances) {
      // This comes before the checks, so an empty list of appearances simply takes the old looks
      // away.
      dropOwnLooks(adapter, open);
      const { viewer } = state;
      if (appearances.length === 0 || state.doc !== open || !viewer || !open.mk) return;
      const { drawing, backend } = open;
      const looks = appearances.flatMap((appearance): MarkupWithAppearance[] => {
        // The markup noted with the look goes before the one in the store. Ids that neither knows
        // are left out.
        const markup = drawing.looks.get(appearance.id)?.markup ?? drawing.store.get(appearance.id);
        return markup ? [{ markup, appearance }] : [];
      });
      const cache = new OwnLookCache(looks, {
        draw: (page, wanted, scale) => drawAppearances(backend, page, wanted, scale),
        redraw(page) {
          viewer.markup.invalidate(page);
          // Pages count from 0 here and thumbnails from 1, so page 0 marks thumbnail 1.
          adapter.markThumbs([page + 1]);
        },
      });
      open.ownLooks = cache;
      // Naming this cache keeps a late clean-up from removing one that was attached after it.
      open.offs.push(() => dropOwnLooks(adapter, open, cache));
      viewer.markup.setPictures((markup, scale) => cache.pictureFor(markup, scale));
    },

    async reattachOwnLooks(open) {
      try {
        await adapter.settleBackgroundWork();
        const { readPdfAnnotations } = await import("@quorvel/annotations/pdf/reading/readPdfAnnotations");
        const { appearances, optional } = await readPdfAnnotations(await adapter.markupSource(open));
        // Another drawing may have come to the front during the awaits above.
        if (state.doc !== open) return;
        const { looks, store } = open.drawing;
        const isStamped = (id: string) => store.get(id)?.data[MARKUP_DATA_KEYS.ownLook] !== undefined;
        const kept = appearances.filter(({ id }) => isStamped(id));
        for (const appearance of kept) {
          const look = looks.get(appearance.id);
          const markup = look?.markup ?? store.get(appearance.id);
          // The order of the spread matters: `layers` and `isReplaced` are only defaults for a
          // markup without a look record, while `markup` and `appearance` overwrite what a record
          // held.
          if (markup)
            looks.set(appearance.id, {
              layers: optional.get(appearance.id) ?? null,
              isReplaced: false,
              ...look,
              markup,
              appearance,
            });
        }
        adapter.attachOwnLooks(open, kept);
      } catch {
        // The markups are drawn as any others are.
      }
    },

    // Thousands are asked about, and most measure nothing: they are told by that alone.
    displayed: (markup) =>
      takeoffKindOf(markup) === null || state.doc?.ownLooks?.drawsOwnLook(markup) ? markup : withoutCaption(markup),
    withoutOwnLooks(markups) {
      const looks = state.doc?.ownLooks;
      return looks ? markups.filter((markup) => !looks.drawsOwnLook(markup)) : markups;
    },
  };
}

/**
 * Null is a stored answer too, and only undefined means that a markup was not asked about yet.
 */
const captionless = new WeakMap<Annotation, Annotation | null>();

/** Always the same object for the same markup, so that its drawing is kept. */
function withoutCaption(markup: Annotation): Annotation | null {
  const known = captionless.get(markup);
  if (known !== undefined) return known;
  const hidden = hideMeasureCaption(markup);
  captionless.set(markup, hidden);
  return hidden;
}

/** A cache that was replaced meanwhile leaves the new one alone. */
function dropOwnLooks({ state }: Adapter, open: OpenDrawing, cache = open.ownLooks): void {
  cache?.dispose();
  if (!cache || open.ownLooks !== cache) return;
  open.ownLooks = null;
  // When another drawing is in front, the viewer shows that one's pictures, which must stay.
  if (state.doc === open || state.doc === null) state.viewer?.markup.setPictures(null);
}

export function appearancesOf(looks: ReadonlyMap<string, FoundLook>) {
  return [...looks.values()].flatMap(({ appearance }) => appearance ?? []);
}
