import "../documentTools.css";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import type { PlacedBates } from "@quorvel/editing/pages/output/stamps/placedBates";
import { STAMP_POSITIONS, type StampPosition } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { batesNumber } from "@quorvel/editing/pages/output/stamps/stampTexts";
import { useEffect, useState } from "react";
import { BatesFields, FIRST_NUMBERING } from "../BatesFields";
import { pageRangeText, placedBates } from "./stampCommands";
import { LookRow, PagesRow, StampShell } from "./stampFields";
import { ALL_PAGES, PLAIN_LOOK, POSITION_LABELS, stampLook, stampLookInput, stampMargins } from "./stampLook";

const FIRST_POSITION: StampPosition = "bottom-right";

export function BatesDialog() {
  const [numbering, setNumbering] = useState(FIRST_NUMBERING);
  const [position, setPosition] = useState(FIRST_POSITION);
  const [look, setLook] = useState(PLAIN_LOOK);
  const [pages, setPages] = useState(ALL_PAGES);
  const [isReading, setIsReading] = useState(true);
  useEffect(() => {
    const show = (placed: PlacedBates | null) => {
      setIsReading(false);
      if (!placed) return;
      // What was chosen meanwhile stays.
      setNumbering((now) => (now === FIRST_NUMBERING ? placed.numbering : now));
      setPosition((now) => (now === FIRST_POSITION ? placed.position : now));
      setLook((now) => (now === PLAIN_LOOK ? stampLookInput(placed.look) : now));
      const range = placed.isOnAllPages ? "" : pageRangeText(placed.pages);
      if (range) setPages((now) => (now === ALL_PAGES ? { range, subset: "all" } : now));
    };
    void placedBates().then(show);
  }, []);
  const spec = {
    kind: "Bates",
    ...numbering,
    position,
    look: stampLook(look),
    margins: stampMargins(12.7, 25.4),
    pages,
  } as const;
  return (
    <StampShell spec={spec} isReading={isReading}>
      <BatesFields isStamp value={numbering} onChange={setNumbering} />
      <output className="sample">{batesNumber(numbering, 0)}</output>
      <Field label="Position">
        <Choice
          label="Position"
          value={position}
          choices={STAMP_POSITIONS.map((value) => ({ value, label: POSITION_LABELS[value] }))}
          onChange={setPosition}
        />
      </Field>
      <LookRow look={look} onChange={setLook} />
      <PagesRow pages={pages} onChange={setPages} />
    </StampShell>
  );
}
