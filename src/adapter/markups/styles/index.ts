/*
 * Restyles and turns markups in the adapter's store. `editMarkupStyles` passes unlocked markups to
 * `restyleWithGroup`, which carries parts of an edit to the other members of a group and leaves
 * the rest to `restyle`. `turnSelection` gives markers a new symbol rotation and hands everything
 * else to `rotateMarkups`, while `rotateSelectionAround` turns the unlocked selection about one
 * shared point through `turnAbout`. Both return a count of what was turned, and 0 for an angle
 * that is zero or not finite.
 */
import type { StyleEdit, StyleOperations } from "@app/state/engine-access/operations/styles";
import { colourFromHex } from "@quorvel/annotations/drawing/borderStyles";
import { moveMarkup, rotateAnnotation } from "@quorvel/annotations/geometry/bounds/edits";
import { countStyleOf, isCountMarker } from "@quorvel/annotations/model/data-records";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store";
import { degToRad, normaliseDegrees, type Point, rectCentre, rectUnionAll, rotatePoint } from "@quorvel/core/geometry";
import { rotateMarkups } from "@quorvel/tools/editing/markupOperations";
import { groupMembers } from "@quorvel/tools/selection/markupSelection";
import type { Adapter } from "../../engine/adapter";
import { MAX_TURNED } from "../../view/selection-and-search/mixedSelection";
import { countGroupOf, setCountShape, setCountSymbolProps } from "./countSymbols";
import { styleEditFor } from "./styleEdits";
import { isOfCloudPlus } from "./styleOfMarkup";

export { styleOfMarkup } from "./styleOfMarkup";

/** How markups look, and how they are turned. */
export function styleOperations(adapter: Adapter): StyleOperations {
  function restyle(store: AnnotationStore, id: string, edit: StyleEdit): void {
    const markup = store.get(id);
    // Markups count pages from 0 and `pageBoxes` from 1. An unknown id or an edit that yields no
    // patch leaves the store untouched.
    const patch = markup && styleEditFor(markup, edit, adapter.pageBoxes(markup.page + 1)?.crop ?? null);
    if (patch) store.update(id, patch);
  }

  function restyleWithGroup(store: AnnotationStore, markup: Annotation, edit: StyleEdit): void {
    const { id } = markup;
    if (isCountMarker(markup)) {
      for (const marker of countGroupOf(store, markup)) {
        // The marker being edited isn't tested here, as `editMarkupStyles` has already passed over
        // locked ones.
        if (marker.id !== id && marker.flags.locked) continue;
        if (edit.countShape) setCountShape(store, marker, edit.countShape);
        if (edit.countSymbol) setCountSymbolProps(store, marker, edit.countSymbol);
        // The edited marker gets its colour with the rest of the edit in `restyle` below.
        if (edit.lineColor !== undefined && marker.id !== id)
          store.update(marker.id, { colour: colourFromHex(edit.lineColor) });
      }
    }
    if (markup.type !== "freetext" || !isOfCloudPlus(markup)) {
      restyle(store, id, edit);
      return;
    }
    // What people see behind the text is its cloud.
    const { fillColor: _fill, fillOpacity: _opacity, lineStyle: _line, cloudBorder: _cloud, ...ofText } = edit;
    restyle(store, id, ofText);
    for (const member of groupMembers(store, id)) {
      // The squares take the whole edit, including the four members kept from the text. Other
      // kinds in the group stay as they are.
      if (member.type === "square" && !member.flags.locked) restyle(store, member.id, edit);
    }
  }

  return {
    editMarkupStyles(ids, edit) {
      const { store } = adapter.requireMarkupEngine();
      store.transaction(
        () => {
          for (const id of ids) {
            const markup = store.get(id);
            if (markup && !markup.flags.locked) restyleWithGroup(store, markup, edit);
          }
        },
        { source: "style" },
      );
    },

    turnSelection(angle) {
      const { store, selection } = adapter.requireMarkupEngine();
      if (!Number.isFinite(angle) || angle === 0) return 0;
      const selected = selection.annotations;
      const markers = selected.filter((markup) => isCountMarker(markup) && !markup.flags.locked);
      const others = selected.filter((markup) => !markers.includes(markup)).map(({ id }) => id);
      // The marker edits and `rotateMarkups` change the store separately, and are joined here so
      // that one undo takes back the whole turn.
      return adapter.asOneHistoryStep(() => {
        const handled = new Set<string>();
        let turned = 0;
        for (const marker of markers) {
          if (handled.has(marker.id) || !isCountMarker(marker)) continue;
          // One edit reaches the whole group, so its other selected markers are skipped. Three
          // selected markers of one group add 1 to `turned`, not 3.
          for (const { id } of countGroupOf(store, marker)) handled.add(id);
          const rotation = (countStyleOf(marker).rotation ?? 0) + angle;
          // The rotation is worked out from this marker and set on the group's other unlocked
          // markers too: 30 turned by 45 sets 75 on them all.
          adapter.editMarkupStyles([marker.id], { countSymbol: { rotation } });
          turned++;
        }
        return turned + rotateMarkups(store, others, angle, { admin: true }).length;
      });
    },

    rotateSelectionAround(angle, centre) {
      const { store, selection } = adapter.requireMarkupEngine();
      const selected = selection.annotations.filter(({ flags }) => !flags.locked);
      // The sum isn't finite if either coordinate is NaN or infinite, so one test covers both.
      const isUsable = Number.isFinite(angle) && angle !== 0 && (!centre || Number.isFinite(centre.x + centre.y));
      if (selected.length === 0 || selected.length > MAX_TURNED || !isUsable) return 0;
      // Locked markups are already filtered out, so they don't shift the centre.
      const about = centre ?? rectCentre(rectUnionAll(selected.map(({ rect }) => rect)));
      return store.transaction(() => turnAbout(store, selected, angle, about), { source: "rotate" });
    },
  };
}

/** Count markers move round the centre and turn their symbols; everything else turns about it, each group once. */
function turnAbout(store: AnnotationStore, selected: readonly Annotation[], angle: number, centre: Point): number {
  // Holds the ids whose turn is done, since a group comes up again for each of its selected
  // members.
  const turned = new Set<string>();
  let count = 0;
  for (const markup of selected) {
    if (isCountMarker(markup)) {
      const at = markup.position;
      const to = rotatePoint(at, degToRad(angle), centre);
      // Only the position changes here: a marker at (10, 0) turned by 180 degrees about (0, 0)
      // moves by -20 in x. Its symbol's rotation is kept in the count style and follows below.
      store.update(markup.id, (marker) => moveMarkup(marker, to.x - at.x, to.y - at.y));
      count++;
      if (turned.has(markup.id)) continue;
      // Unselected markers of the group turn their symbols too, but stay in place. Each adds the
      // angle to its own rotation.
      for (const marker of countGroupOf(store, markup)) {
        turned.add(marker.id);
        const rotation = normaliseDegrees((countStyleOf(marker).rotation ?? 0) + angle);
        if (!marker.flags.locked) setCountSymbolProps(store, marker, { rotation });
      }
      continue;
    }
    const group = groupMembers(store, markup.id);
    // A selected markup takes its group along, selected or not. Count markers in it are passed
    // over, as they move only when selected themselves.
    for (const member of group.length > 0 ? group : [markup]) {
      if (turned.has(member.id) || isCountMarker(member) || member.type === "unknown" || member.flags.locked) continue;
      turned.add(member.id);
      store.update(member.id, (stored) => rotateAnnotation(stored, angle, centre));
      count++;
    }
  }
  return count;
}
