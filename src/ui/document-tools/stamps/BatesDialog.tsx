import "../documentTools.css";
import { Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { STAMP_POSITIONS, type StampPosition } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { batesNumber } from "@quorvel/editing/pages/output/stamps/stampTexts";
import { useState } from "react";
import { NumberInput } from "../NumberInput";
import { LookRow, PagesRow, StampShell } from "./stampFields";
import { ALL_PAGES, PLAIN_LOOK, POSITION_LABELS, stampLook, stampMargins } from "./stampLook";

const MOST_DIGITS = 15;

export function BatesDialog() {
  const [numbering, setNumbering] = useState({ prefix: "", suffix: "", start: 1, digits: 6 });
  const [position, setPosition] = useState<StampPosition>("bottom-right");
  const [look, setLook] = useState(PLAIN_LOOK);
  const [pages, setPages] = useState(ALL_PAGES);
  const change = (patch: Partial<typeof numbering>) => setNumbering({ ...numbering, ...patch });
  const spec = {
    kind: "Bates",
    ...numbering,
    position,
    look: stampLook(look),
    margins: stampMargins(12.7, 25.4),
    pages,
  } as const;
  const textField = (key: "prefix" | "suffix", label: string) => (
    <Field label={label}>
      <input
        className="input"
        value={numbering[key]}
        autoComplete="off"
        onChange={({ target }) => change({ [key]: target.value })}
      />
    </Field>
  );
  return (
    <StampShell spec={spec}>
      <div className="columns">
        {textField("prefix", "Prefix")}
        <Field label="Start">
          <NumberInput
            label="Start number"
            value={numbering.start}
            least={0}
            most={Number.MAX_SAFE_INTEGER}
            onChange={(start) => change({ start })}
          />
        </Field>
        <Field label="Digits">
          <NumberInput
            label="Digits"
            value={numbering.digits}
            least={1}
            most={MOST_DIGITS}
            onChange={(digits) => change({ digits })}
          />
        </Field>
        {textField("suffix", "Suffix")}
      </div>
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
