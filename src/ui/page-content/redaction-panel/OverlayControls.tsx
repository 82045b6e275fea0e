import { setOverlayOptions } from "@app/commands/content/redaction-marks/marks";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import { closePopup } from "@app/state/namedPopup";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Form } from "@app/widgets/field/Form";
import { TypedField } from "@app/widgets/field/TypedField";
import { PopupButton } from "@app/widgets/popup/PopupButton";
import { useState } from "react";
import { AlignmentButtons } from "../AlignmentButtons";
import { cleanRedactionCode, REDACTION_CODE_LIMITS, saveRedactionCodes, useRedactionCodes } from "./codes";

/** Puts one of the person's codes on new marks, and keeps the list of codes. */
export function RedactionCodesButton() {
  const codes = useRedactionCodes();
  const [draft, setDraft] = useState("");
  const add = () => {
    const code = cleanRedactionCode(draft);
    if (code) saveRedactionCodes([...codes, code]);
    setDraft("");
  };
  const use = (text: string) => {
    setOverlayOptions({ text });
    closePopup();
  };
  return (
    <PopupButton
      popup="redaction-codes"
      className="redaction-codes"
      icon="labels"
      label="Redaction codes"
      help="Redaction codes: a label for the box"
      word="Codes"
    >
      <ul>
        {codes.map((code) => (
          <li key={code}>
            <button type="button" className="list-row cut" title={code} onClick={() => use(code)}>
              {code}
            </button>
            <BarButton
              icon="trash"
              label={`Remove code ${code}`}
              help="Remove code"
              small
              onClick={() => saveRedactionCodes(codes.filter((other) => other !== code))}
            />
          </li>
        ))}
      </ul>
      <Form onSubmit={add}>
        <input
          className="input"
          aria-label="New code"
          placeholder="New code"
          maxLength={REDACTION_CODE_LIMITS.length}
          value={draft}
          onChange={(event) => setDraft(event.target.value)}
        />
        <Button submits>Add</Button>
      </Form>
    </PopupButton>
  );
}

const SIZES = { least: 2, most: 200 };

function readSize(text: string): number | null {
  const size = Number(text.trim().replace(",", "."));
  return text.trim() !== "" && size >= SIZES.least && size <= SIZES.most ? size : null;
}

/** How the text on the boxes is set. */
export function OverlayTextOptions() {
  const { fontSize, align, repeat } = useStore(pageEditStore, ({ overlay }) => overlay);
  return (
    <PopupButton popup="overlay-text" className="overlay-text" icon="textSize" label="Overlay text options">
      <TypedField
        label="Overlay text size"
        title="Overlay text size"
        inputMode="decimal"
        unit="pt"
        value={String(fontSize)}
        read={readSize}
        onCommit={(size) => setOverlayOptions({ fontSize: size })}
      />
      <AlignmentButtons value={align} onChange={(value) => setOverlayOptions({ align: value })} />
      <i className="divider" />
      <BarButton
        icon="repeat"
        label="Repeat to fill the area"
        pressed={repeat}
        onClick={() => setOverlayOptions({ repeat: !repeat })}
      />
    </PopupButton>
  );
}
