/*
 * Writes style edits and turns of markups into the store. A style edit runs as one transaction: it
 * restyles a count group as a whole, then patches each markup through styleEditFor, and a text
 * shares its edit with its cloud. There are two ways to turn: turnSelection turns count symbols
 * through a style edit and hands the rest to rotateMarkups, while rotateSelectionAround carries
 * the selection round one centre. Both return how much was turned, 0 for unusable input. The style
 * of a count lies in the data of each marker, so a group stays alike only because every write goes
 * through all its markers.
 */
import type { CountSymbolEdit, StyleEdit, StyleOperations } from "@app/state/engine-access/operations/styles";
import { colourFromHex } from "@quorvel/annotations/drawing/borderStyles";
import { moveMarkup, rotateAnnotation } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import {
  type CountMarker,
  type CountShape,
  type CountStyle,
  cleanCountStyle,
  countStyleOf,
  isCountMarker,
} from "@quorvel/annotations/model/data-records/countStyle";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { degToRad, normaliseDegrees } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import { rectCentre, rectUnionAll } from "@quorvel/core/geometry/rect";
import { rotateMarkups } from "@quorvel/tools/editing/markupOperations";
import { canEditMarkup, groupHead, groupMembers, groupsOf } from "@quorvel/tools/selection/markupSelection";
import { isMovableMarkup } from "@quorvel/tools/selection/movableMarkup";
import { geometryUnder } from "../../documents/lifecycle/sheets";
import type { Adapter } from "../../engine/adapter";
import { MAX_TURNED } from "../mixedSelection";
import { styleEditFor } from "./styleEdits";
import { isOfCloudPlus } from "./styleOfMarkup";

/** How markups look, and how they are turned. */
export function styleOperations(adapter: Adapter): StyleOperations {
  function restyle(store: AnnotationStore, id: string, edit: StyleEdit): void {
    // Read afresh, as restyleCountGroup may just have changed this markup. A patch made from the
    // older copy could bring back its old data.
    const markup = store.get(id);
    if (!markup) return;
    const patch = styleEditFor(markup, edit, geometryUnder(adapter, markup));
    if (patch) store.update(id, patch);
  }

  /** What is counted together looks alike. */
  function restyleCountGroup(store: AnnotationStore, markup: CountMarker, edit: StyleEdit): void {
    const rights = store.rights;
    for (const marker of countGroupOf(store, markup)) {
      // A marker that may not be edited is passed over, and the others of its group still change.
      if (!canEditMarkup(marker, rights)) continue;
      if (edit.countShape) setCountShape(store, marker, edit.countShape);
      if (edit.countSymbol) setCountSymbolProps(store, marker, edit.countSymbol);
      // The marker that the edit was meant for gets its colour afterwards, through
      // restyleWithGroup.
      if (edit.lineColor !== undefined && marker.id !== markup.id)
        store.update(marker.id, { colour: colourFromHex(edit.lineColor) });
    }
  }

  function restyleWithGroup(store: AnnotationStore, markup: Annotation, edit: StyleEdit): void {
    const { id } = markup;
    const isWithCloud = markup.type === "freetext" && isOfCloudPlus(markup);
    const clouds = isWithCloud ? groupMembers(store, id).filter(({ type }) => type === "square") : [];
    // A text whose cloud is gone takes the whole edit itself, fill and line style included.
    if (clouds.length === 0) {
      restyle(store, id, edit);
      return;
    }
    // What people see behind the text is its cloud.
    const { fillColor: _fill, fillOpacity: _opacity, lineStyle: _line, cloudBorder: _cloud, ...ofText } = edit;
    restyle(store, id, ofText);
    const rights = store.rights;
    // The cloud can take the whole edit, because styleEditFor uses font and alignment only for a
    // free text.
    for (const cloud of clouds) if (canEditMarkup(cloud, rights)) restyle(store, cloud.id, edit);
  }

  return {
    editMarkupStyles(ids, edit) {
      const { store } = adapter.requireMarkupEngine();
      const rights = store.rights;
      /** By their heads: mostly all markers of a group are selected. */
      const restyledGroups = new Set<string>();
      store.transaction(
        () => {
          for (const id of ids) {
            const markup = store.get(id);
            if (!markup || !canEditMarkup(markup, rights)) continue;
            const headId = groupHead(store, id)?.id ?? id;
            // With ten markers of one group selected, the group would otherwise be restyled ten
            // times. A marker without a head stands under its own id.
            if (isCountMarker(markup) && !restyledGroups.has(headId)) {
              restyledGroups.add(headId);
              restyleCountGroup(store, markup, edit);
            }
            restyleWithGroup(store, markup, edit);
          }
        },
        { source: "style" },
      );
    },

    turnSelection(angle) {
      const { store, selection } = adapter.requireMarkupEngine();
      // Leaves before a history step is opened for a turn that changes nothing.
      if (!Number.isFinite(angle) || angle === 0) return 0;
      const selected = selection.annotations;
      const rights = store.rights;
      const markers = new Set(selected.filter((markup) => isCountMarker(markup) && canEditMarkup(markup, rights)));
      const others = selected.filter((markup) => !markers.has(markup)).map(({ id }) => id);
      return adapter.asOneHistoryStep(() => {
        const handled = new Set<string>();
        let turned = 0;
        for (const marker of markers) {
          if (handled.has(marker.id) || !isCountMarker(marker)) continue;
          // The edit below reaches the whole group, so all its markers are ticked off. Otherwise
          // three selected markers of one group would turn it three times.
          for (const { id } of countGroupOf(store, marker)) handled.add(id);
          // An absolute rotation, taken from the first marker met: 30 turned by 15 writes 45 to
          // the whole group, also where its markers differed before.
          const rotation = (countStyleOf(marker).rotation ?? 0) + angle;
          adapter.editMarkupStyles([marker.id], { countSymbol: { rotation } });
          turned++;
        }
        return turned + rotateMarkups(store, others, angle).length;
      });
    },

    rotateSelectionAround(angle, centre) {
      const { store, selection } = adapter.requireMarkupEngine();
      const rights = store.rights;
      const selected = selection.annotations.filter((markup) => canEditMarkup(markup, rights));
      // The sum is finite only if neither coordinate is NaN or infinite, so one test covers both.
      const isUsable = Number.isFinite(angle) && angle !== 0 && (!centre || Number.isFinite(centre.x + centre.y));
      // A selection above the limit is refused as a whole, not turned in part. An empty one has to
      // leave here, before its common centre is sought.
      if (selected.length === 0 || selected.length > MAX_TURNED || !isUsable) return 0;
      const about = centre ?? rectCentre(rectUnionAll(selected.map(({ rect }) => rect)));
      return store.transaction(() => turnAbout(store, selected, angle, about), { source: "rotate" });
    },
  };
}

/** Count markers move round the centre and turn their symbols; everything else turns about it. Each group turns once. */
function turnAbout(store: AnnotationStore, selected: readonly Annotation[], angle: number, centre: Point): number {
  const rights = store.rights;
  const markers = selected.filter(isCountMarker);
  const idsOf = (markups: readonly Annotation[]) => markups.map(({ id }) => id);
  // Looked up before anything changes: the store forgets its groups at every change.
  const symbols = groupsOf(store, idsOf(markers)).flat().filter(isCountMarker);
  // groupsOf brings in members that were not selected, so rights and movability are tested again
  // here.
  const others = groupsOf(store, idsOf(selected.filter((markup) => !isCountMarker(markup))))
    .flat()
    .filter((markup) => !isCountMarker(markup) && markup.type !== "unknown" && canEditMarkup(markup, rights))
    .filter(isMovableMarkup);
  // Only the selected markers change place, while the symbols of their whole groups turn further
  // down.
  for (const { id, position } of markers) {
    const to = rotatePoint(position, degToRad(angle), centre);
    store.update(id, (marker) => moveMarkup(marker, to.x - position.x, to.y - position.y));
  }
  // These markers were read before the moves, but keepStyle writes only their data, so the new
  // positions stay.
  for (const marker of symbols) {
    // A symbol at 350 turned by 20 comes to 370, which is normalised to 10.
    const rotation = normaliseDegrees((countStyleOf(marker).rotation ?? 0) + angle);
    if (canEditMarkup(marker, rights)) setCountSymbolProps(store, marker, { rotation });
  }
  for (const { id } of others) store.update(id, (stored) => rotateAnnotation(stored, angle, centre));
  return markers.length + others.length;
}

function setCountSymbolProps(store: AnnotationStore, marker: CountMarker, edit: CountSymbolEdit): void {
  // A member that is null says nothing, and cleaning drops it.
  const given = Object.entries(edit).filter(([, value]) => value !== undefined);
  // Spread over the present style, so an edit of the rotation alone keeps scale, shape and
  // amounts.
  keepStyle(store, marker, cleanCountStyle({ ...countStyleOf(marker), ...Object.fromEntries(given) }));
}

function setCountShape(store: AnnotationStore, marker: CountMarker, shape: CountShape): void {
  keepStyle(store, marker, cleanCountStyle({ ...countStyleOf(marker), shape }));
}

function keepStyle(store: AnnotationStore, { id }: CountMarker, style: CountStyle): void {
  // Other entries of the data are kept, and they are read from the store by id, because the marker
  // in hand may be older.
  store.update(id, { data: { ...store.get(id)?.data, [TAKEOFF_KEYS.countStyle]: { ...style } } });
}

/** All markers that are counted together with this one, itself among them. */
function countGroupOf(store: AnnotationStore, marker: CountMarker): CountMarker[] {
  const group = groupMembers(store, marker.id).filter(isCountMarker);
  // A marker without a group is counted alone, so callers get at least the marker itself.
  return group.length > 0 ? group : [marker];
}
