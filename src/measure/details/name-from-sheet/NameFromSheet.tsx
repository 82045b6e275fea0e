/*
 * Lets a person name a measurement by typing, by clicking text on the sheet, or by asking for the
 * nearest room. Typed and suggested names both go through `type`, which shows the raw text and
 * hands the cleaned name to `useTyped` as a pending edit. That edit ends in `take`, which keeps
 * it, or in `putBack`, which drops it; `isSuggested` decides which of the two Escape means. Both
 * ways of reading the sheet fetch its words first, so their answer may come after the field has
 * gone.
 */
import "./nameFromSheet.css";
import { engineInFront, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { useTyped } from "@app/state/useTyped";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { FieldRow } from "@app/widgets/field/FieldRow";
import { useEscape } from "@app/widgets/popup/escape";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";
import { quadCentre } from "@quorvel/core/geometry/quad";
import { rectCentre } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useSheetPick } from "../../floating/useSheetPick";
import { outlineOf, placeInOutline } from "../../spaces/analysis/spaceOutlines";
import {
  cleanRoomName,
  nearestRooms,
  numbersBeside,
  type RoomWord,
  roomLineText,
  roomNumbers,
  wordNear,
} from "./roomNames";

/**
 * Words past this count are never offered, however near they stand. `nearestRooms` compares
 * candidates with one another, so its work can grow much faster than the number of words.
 */
const MAX_WORDS = 5000;

const MAX_LENGTH = 80;
const NO_TEXT = "No text on this sheet; run OCR first";

/** The name of a measurement: typed, or taken from the words of the sheet. */
export function NameFromSheet({ markup }: { readonly markup: Annotation }) {
  const subject = markup.subject ?? "";
  const input = useRef<HTMLInputElement>(null);
  // Null means that no typing is under way and the field shows the stored subject. An empty string
  // is typed text and stays on show, so the two must not be confused.
  const [typed, setTyped] = useState<string | null>(null);
  /** What is in the field was suggested: another suggestion may still take its place. */
  const [isSuggested, setIsSuggested] = useState(false);
  const [numbers, setNumbers] = useState<readonly string[]>([]);
  const [note, setNote] = useState("");
  const [isPicking, setIsPicking] = useState(false);
  const lastRoom = useRef("");

  /** Undo may have brought back the name that was stored last: only names that differ from the present one get here. */
  const isSame = () => false;
  const renaming = useTyped({ id: markup.id, stored: subject, edit: (name: string) => ({ subject: name }), isSame });
  const type = (text: string, isSuggestion: boolean) => {
    setTyped(text);
    setIsSuggested(isSuggestion);
    // The pending edit is dropped when nothing is left after cleaning or the stored name is back.
    // With "Area" stored, typing "Areas" and deleting the "s" leaves nothing to store, and an
    // emptied field falls back to "Area" when it is left.
    const name = cleanRoomName(text);
    if (name && name !== subject) renaming.change(name);
    else renaming.drop();
  };
  const clear = () => {
    setTyped(null);
    setIsSuggested(false);
    setNumbers([]);
  };
  const putBack = () => {
    clear();
    renaming.drop();
  };
  const take = () => {
    clear();
    renaming.keep();
  };
  const suggest = (name: string, others: readonly string[]) => {
    if (!input.current) return; // the sheet was still being read when the field went: nobody would end the typing
    type(name, true);
    setNumbers(others);
    setNote("");
    // A frame later the new name is normally rendered, so the selection covers it and not the old
    // text. The focus matters too: without it no blur would come to end the typing.
    requestAnimationFrame(() => {
      input.current?.focus();
      input.current?.select();
    });
  };
  /** The next key may be that of a tool. */
  const leaveField = (finish: () => void) => {
    // The blur handler reads `typed` from the last render. Without the flush it would still find
    // the text there and run `take` straight after `putBack`.
    flushSync(finish); // leaving stores what is still typed
    input.current?.blur();
  };
  // Whoever takes a room's name and then leaves the field means it: only what was typed goes.
  useEscape(typed !== null, () => leaveField(isSuggested ? take : putBack));

  const pickAt = async ({ clientX, clientY, shiftKey }: PointerEvent) => {
    // `place.page` counts from 1 and `sheetWords` from 0. The words come from the clicked page,
    // which needn't be the page of the markup.
    const place = engineInFront().clientToPdf(clientX, clientY);
    if (!place) return setNote("Click on the page");
    const words = await sheetWords(place.page - 1);
    if (words.length === 0) return setNote(NO_TEXT);
    const word = wordNear(words, place);
    if (!word) return setNote("No text there");
    const line = roomLineText(words, word.line);
    // A click on "ROOM" in "PLANT ROOM B12" suggests the whole line, and with Shift just "ROOM".
    // Either way B12 is offered as a number, since the numbers are taken from the line.
    suggest(shiftKey ? word.text : line, roomNumbers(line));
  };
  useSheetPick(isPicking, (event) => {
    // Picking ends before the words are read, so a slow or failed read doesn't leave the button
    // pressed.
    setIsPicking(false);
    pickAt(event).catch((error) => reportEngineFailure("Reading the sheet", error));
  });
  useEscape(isPicking, () => setIsPicking(false));

  const suggestRoom = async (isNext: boolean) => {
    const words = await sheetWords(markup.page);
    if (words.length === 0) return setNote(NO_TEXT);
    const centre = rectCentre(markup.rect);
    const outline = outlineOf(markup);
    // Without an outline no point counts as inside, and distance alone ranks the rooms.
    const isInside = (point: Point) => outline !== null && placeInOutline(point, outline) !== "out";
    const rooms = nearestRooms(words, centre, firstPointOf(markup) ?? centre, isInside);
    // Shift steps on from the room suggested last and wraps round: after the second of two rooms
    // comes the first. A room that is no longer in the list has index -1, which leads to 0, the
    // nearest. An empty list gives undefined and ends in the note below.
    const room = rooms[isNext ? (rooms.indexOf(lastRoom.current) + 1) % rooms.length : 0];
    if (!room) return setNote("No room name or tag found");
    lastRoom.current = room;
    suggest(room, numbersBeside(words, room));
  };
  return (
    <div className="name-from-sheet">
      <FieldRow label="Name">
        <input
          ref={input}
          aria-label="Name"
          className="input small"
          maxLength={MAX_LENGTH}
          autoComplete="off"
          value={typed ?? subject}
          onChange={(event) => type(event.target.value, false)}
          onFocus={({ target }) => target.select()}
          onKeyDown={({ key, nativeEvent }) => {
            // While an input method is composing, Enter confirms its characters and must not close
            // the field.
            if (key === "Enter" && !nativeEvent.isComposing) leaveField(take);
          }}
          onBlur={({ relatedTarget, currentTarget }) => {
            // The buttons below offer other names for the same field.
            if (isSuggested && currentTarget.closest(".name-from-sheet")?.contains(relatedTarget)) return;
            if (typed !== null) take();
          }}
        />
      </FieldRow>
      <div className="ways">
        <BarButton
          small
          icon="labelsFromText"
          label="From sheet"
          face={isPicking ? "Click text" : <>From sheet</>}
          pressed={isPicking}
          onClick={() => setIsPicking(!isPicking)}
        />
        <button
          type="button"
          className="tbtn small"
          title="Shift: next nearest"
          onClick={({ shiftKey }) => {
            suggestRoom(shiftKey).catch((error) => reportEngineFailure("Reading the sheet", error));
          }}
        >
          <span className="face">Nearest room</span>
        </button>
      </div>
      {numbers.length > 0 && (
        <div className="ways">
          {numbers.map((number) => (
            <Button
              key={number}
              kind="link"
              label={`Use room number ${number}`}
              onClick={() => suggest(number, numbers)}
            >
              {number}
            </Button>
          ))}
        </div>
      )}
      <p className="quiet" role="status">
        {note}
      </p>
    </div>
  );
}

/**
 * Decides between rooms equally far from the centre. Markups without points give null, and the
 * caller then uses the centre itself.
 */
function firstPointOf(markup: Annotation): Point | null {
  if (markup.type === "line") return markup.start;
  return "points" in markup ? (markup.points[0] ?? null) : null;
}

/** The words of a page in reading order; none for a scan that wasn't read yet. */
async function sheetWords(page: PageIndex): Promise<readonly RoomWord[]> {
  const text = await engineInFront().engineHandles()?.text?.get(page);
  if (!text) return [];
  // A word whose centre isn't finite is left out, because its distance would be NaN and spoil the
  // sorting by nearness.
  return text.words.slice(0, MAX_WORDS).flatMap(({ start, end, quad, line }) => {
    const word = cleanRoomName(text.text.slice(start, end));
    const { x, y } = quadCentre(quad);
    return word && Number.isFinite(x) && Number.isFinite(y) ? [{ text: word, x, y, line }] : [];
  });
}
