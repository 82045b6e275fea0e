import { Button } from "@app/widgets/button/Button";
import { HexField } from "@app/widgets/colour-picker/HexField";
import { Swatch } from "@app/widgets/colour-picker/Swatch";
import type { ThemeName } from "@quorvel/core/theme/colours";

interface ColourRowProps {
  readonly label: string;
  readonly hint: string;
  readonly value: string;
  readonly shipped: string;
  readonly set: ThemeName;
  readonly isChanged: boolean;
  /** Whether the picker shows it. */
  readonly isPicked: boolean;
  readonly onPick: () => void;
  /** Null gives the shipped colour back. */
  readonly onChange: (colour: string | null) => void;
}

/** One colour of the interface. */
export function ColourRow(props: ColourRowProps) {
  const { label, hint, value, shipped, set, isChanged, isPicked, onPick, onChange } = props;
  const name = label.toLowerCase();
  return (
    <div className="colour-row">
      <Swatch colour={value} label={`Pick ${name} in the picker`} pressed={isPicked} onPick={onPick} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a larger place to press; keys have the swatch */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the same */}
      <span className="words" onClick={onPick}>
        <b>{label}</b>
        <span className="quiet">{hint}</span>
      </span>
      <HexField value={value} label={`${label} colour, ${set} theme`} onCommit={onChange} />
      <Button kind="link" disabled={!isChanged} label={`Reset ${name} to ${shipped}`} onClick={() => onChange(null)}>
        Reset
      </Button>
    </div>
  );
}
