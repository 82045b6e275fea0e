/*
 * Collects the numbering, place, look and pages of a Bates stamp and hands them to StampShell as
 * one spec. The fields start from fixed values, and usePlaced then offers those of a stamp that is
 * already on the drawing. The sample line shows the number that page index 0 would get, and
 * follows the typing.
 */
import "../documentTools.css";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { type BatesSpec, STAMP_POSITIONS } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { batesNumber } from "@quorvel/editing/pages/output/stamps/stampTexts";
import { useState } from "react";
import { BatesFields, FIRST_NUMBERING } from "../BatesFields";
import { chosenPages, placedBates } from "./stampCommands";
import { LookRow, PagesRow, StampShell } from "./stampFields";
import { ALL_PAGES, PLAIN_LOOK, POSITION_LABELS, stampLook, stampLookInput, stampMargins } from "./stampLook";
import { unlessChosen, usePlaced } from "./usePlaced";

/**
 * Margins are in millimetres, top and bottom first, then sides. The dialog has no field for them,
 * so they come from here or from the placed stamp.
 */
const FIRST_PLACE: Pick<BatesSpec, "position" | "margins"> = {
  position: "bottom-right",
  margins: stampMargins(12.7, 25.4),
};

export function BatesDialog() {
  const [numbering, setNumbering] = useState(FIRST_NUMBERING);
  const [place, setPlace] = useState(FIRST_PLACE);
  const [look, setLook] = useState(PLAIN_LOOK);
  const [pages, setPages] = useState(ALL_PAGES);
  const isReading = usePlaced(placedBates, (placed) => {
    const { position, margins } = placed;
    setNumbering(unlessChosen(FIRST_NUMBERING, placed.numbering));
    // A placed stamp without margins takes the starting ones, so the place is complete in either
    // case.
    setPlace(unlessChosen(FIRST_PLACE, { position, margins: margins ?? FIRST_PLACE.margins }));
    setLook(unlessChosen(PLAIN_LOOK, stampLookInput(placed.look)));
    // Only replaces pages that are still at their starting value. The updater sees the choice as
    // it is when the reading ends, so pages picked in the meantime are kept.
    setPages((now) => (now === ALL_PAGES ? chosenPages(placed.pages) : now));
  });
  const spec = { kind: "Bates", ...numbering, ...place, look: stampLook(look), pages } as const;
  return (
    <StampShell spec={spec} isReading={isReading}>
      <BatesFields isStamp value={numbering} onChange={setNumbering} />
      <output className="sample">{batesNumber(numbering, 0)}</output>
      <Field label="Position">
        <Choice
          label="Position"
          value={place.position}
          choices={STAMP_POSITIONS.map((value) => ({ value, label: POSITION_LABELS[value] }))}
          onChange={(position) => setPlace({ ...place, position })}
        />
      </Field>
      <LookRow look={look} onChange={setLook} />
      <PagesRow pages={pages} onChange={setPages} />
    </StampShell>
  );
}
