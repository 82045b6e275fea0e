import "../documentTools.css";
import { Field } from "@app/widgets/field/Field";
import { STAMP_POSITIONS, type StampPosition } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { useState } from "react";
import { NumberInput } from "../NumberInput";
import { LookRow, PagesRow, StampShell } from "./stampFields";
import { ALL_PAGES, PLAIN_LOOK, POSITION_LABELS, stampLook, stampMargins } from "./stampLook";

const MOST_MARGIN = 200;

export function HeaderDialog() {
  const [texts, setTexts] = useState<Readonly<Partial<Record<StampPosition, string>>>>({
    "bottom-centre": "Page <<1>> of <<n>>",
  });
  const [look, setLook] = useState(PLAIN_LOOK);
  const [vertical, setVertical] = useState(12.7);
  const [side, setSide] = useState(25.4);
  const [pages, setPages] = useState(ALL_PAGES);
  const spec = {
    kind: "Header",
    texts: Object.fromEntries(STAMP_POSITIONS.map((position) => [position, texts[position] ?? ""])),
    look: stampLook(look),
    margins: stampMargins(vertical, side),
    pages,
  } as const;
  return (
    <StampShell spec={spec}>
      <div className="stamp-texts">
        {STAMP_POSITIONS.map((position) => (
          <input
            key={position}
            className="input"
            aria-label={POSITION_LABELS[position]}
            placeholder={POSITION_LABELS[position]}
            value={texts[position] ?? ""}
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
            onChange={setVertical}
          />
        </Field>
        <Field label="Sides mm">
          <NumberInput label="Side margin" value={side} least={0} most={MOST_MARGIN} step="any" onChange={setSide} />
        </Field>
      </div>
      <PagesRow pages={pages} onChange={setPages} />
    </StampShell>
  );
}
