/*
 * Collects six texts, a look, margins and pages for a header or footer and hands them to
 * StampShell as one spec. Fixed values fill the form at first; when usePlaced has read a header
 * that is already on the drawing, its values are offered to each piece of state separately.
 * Margins are edited as two numbers in millimetres and turned into stamp margins only when the
 * spec is built.
 */
import "../documentTools.css";
import { Field } from "@app/widgets/field/Field";
import { STAMP_POSITIONS, type StampPosition } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { useState } from "react";
import { NumberInput } from "../NumberInput";
import { chosenPages, placedHeader } from "./stampCommands";
import { LookRow, PagesRow, StampShell } from "./stampFields";
import {
  ALL_PAGES,
  marginsInput,
  PLAIN_LOOK,
  POSITION_LABELS,
  stampLook,
  stampLookInput,
  stampMargins,
} from "./stampLook";
import { unlessChosen, usePlaced } from "./usePlaced";

/**
 * In millimetres, for both margin fields.
 */
const MOST_MARGIN = 200;

/** In millimetres. */
const FIRST_MARGINS = { vertical: 12.7, side: 25.4 };

/**
 * Has an entry for every position, so each input gets a string and never undefined, which React
 * would treat as an uncontrolled input.
 */
const FIRST_TEXTS: Readonly<Record<StampPosition, string>> = {
  "top-left": "",
  "top-centre": "",
  "top-right": "",
  "bottom-left": "",
  "bottom-centre": "Page <<1>> of <<n>>",
  "bottom-right": "",
};
/**
 * The base for texts read from the drawing. Laid over FIRST_TEXTS, a placed header with only a
 * top-left text would gain the starting page count at the bottom; laid over this, its bottom
 * centre stays empty.
 */
const NO_TEXTS = { ...FIRST_TEXTS, "bottom-centre": "" };

export function HeaderDialog() {
  const [texts, setTexts] = useState(FIRST_TEXTS);
  const [look, setLook] = useState(PLAIN_LOOK);
  const [margins, setMargins] = useState(FIRST_MARGINS);
  const [pages, setPages] = useState(ALL_PAGES);
  const isReading = usePlaced(placedHeader, (placed) => {
    setTexts(unlessChosen(FIRST_TEXTS, { ...NO_TEXTS, ...placed.texts }));
    setLook(unlessChosen(PLAIN_LOOK, stampLookInput(placed.look)));
    // A header read without margins leaves the margins in the form alone.
    if (placed.margins) setMargins(unlessChosen(FIRST_MARGINS, marginsInput(placed.margins)));
    // Pages that the person picked while the header was being read win over the placed ones.
    setPages((now) => (now === ALL_PAGES ? chosenPages(placed.pages) : now));
  });
  const { vertical, side } = margins;
  // Built anew on each render, so the shell gets what the fields show now. `as const` keeps `kind`
  // as the literal "Header" and not just a string.
  const spec = { kind: "Header", texts, look: stampLook(look), margins: stampMargins(vertical, side), pages } as const;
  return (
    <StampShell spec={spec} isReading={isReading}>
      <div className="stamp-texts">
        {STAMP_POSITIONS.map((position) => (
          <input
            key={position}
            className="input"
            aria-label={POSITION_LABELS[position]}
            placeholder={POSITION_LABELS[position]}
            value={texts[position]}
            onChange={({ target }) => setTexts({ ...texts, [position]: target.value })}
          />
        ))}
      </div>
      <p className="quiet">{"<<1>> page, <<n>> pages, <<date>> date"}</p>
      <LookRow look={look} onChange={setLook} />
      <div className="columns">
        <Field label="Top and bottom mm">
          <NumberInput
            label="Top and bottom margin"
            value={vertical}
            least={0}
            most={MOST_MARGIN}
            step="any"
            onChange={(value) => setMargins({ vertical: value, side })}
          />
        </Field>
        <Field label="Sides mm">
          <NumberInput
            label="Side margin"
            value={side}
            least={0}
            most={MOST_MARGIN}
            step="any"
            onChange={(value) => setMargins({ vertical, side: value })}
          />
        </Field>
      </div>
      <PagesRow pages={pages} onChange={setPages} />
    </StampShell>
  );
}
