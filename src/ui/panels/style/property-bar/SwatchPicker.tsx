/*
 * Offers preset swatches and a free colour field for one style value. Both report through the same
 * callback, and nothing is kept here: what looks pressed follows from the value passed in.
 */
import { swatchColours } from "@app/commands/tool-choice/styleOffers";
import type { StyleValue } from "@app/model/tool-registry/styleProperties";
import { Swatch } from "@app/widgets/colour-picker/Swatch";
import { ColourInput } from "../form/ColourInput";

interface SwatchPickerProps {
  readonly value: StyleValue | undefined;
  /** Null for no fill. */
  readonly onPick: (colour: string | null) => void;
  readonly withNone?: boolean;
}

export function SwatchPicker({ value, onPick, withNone }: SwatchPickerProps) {
  // Swatches are compared exactly, so "#2F8F4E" has to become "#2f8f4e" to match. The no-fill
  // swatch tests the raw value instead, as undefined also ends up null here but must not press it.
  const current = typeof value === "string" ? value.toLowerCase() : null;
  return (
    <div className="swatch-picker">
      <div className="swatches">
        {withNone && <Swatch colour={null} label="No fill" pressed={value === null} onPick={() => onPick(null)} />}
        {swatchColours.map((colour) => (
          <Swatch
            key={colour}
            colour={colour}
            label={`Colour ${colour}`}
            pressed={colour === current}
            onPick={() => onPick(colour)}
          />
        ))}
      </div>
      <div className="custom-colour">
        <span>Custom</span>
        <ColourInput label="Custom colour" value={current} onPick={onPick} />
      </div>
    </div>
  );
}
