/*
 * Shows one kind of palette as colour swatches, with tools to add, remove, copy and unfold. A
 * swatch only reports its colour through onPick, while the tools write the shared palette with
 * setPalette, and the new list comes back through the subscription. A colour taken with the
 * chooser does both. What is kept here is merely whether the grid is unfolded.
 */
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Swatch } from "@app/widgets/colour-picker/Swatch";
import { useId, useRef, useState, useSyncExternalStore } from "react";
import { ColourInput } from "./ColourInput";
import {
  addToPalette,
  canAddToPalette,
  canRemoveFromPalette,
  currentPalettes,
  firstRow,
  normaliseColour,
  type PaletteKind,
  removeFromPalette,
  setPalette,
  subscribePalettes,
} from "./palettes";

interface PaletteGridProps {
  readonly kind: PaletteKind;
  readonly label: string;
  readonly value: string | null;
  /** Null for no fill. */
  readonly onPick: (colour: string | null) => void;
}

/** A colour from the user's own palette, and the palette itself. */
export function PaletteGrid({ kind, label, value, onPick }: PaletteGridProps) {
  // The snapshot is the whole set, so a change to another kind renders this grid again as well.
  // The kind is taken out after the hook.
  const colours = useSyncExternalStore(subscribePalettes, currentPalettes)[kind];
  // Null for a value that is no "#rrggbb" colour. No colour swatch is then pressed, and removing
  // and copying are disabled, which is what lets their handlers assert that it is there.
  const current = normaliseColour(value);
  const chooser = useRef<HTMLInputElement>(null);
  const headingId = useId();
  const row = firstRow(colours, kind);
  // Starts unfolded only if the current colour stands in the palette beyond the first row, where
  // its pressed swatch would be hidden. This is worked out once on mounting; a later value doesn't
  // unfold the grid.
  const [isOpen, setIsOpen] = useState(() => current !== null && colours.includes(current) && !row.includes(current));
  const name = label.toLowerCase();
  const add = (colour: string) => {
    // New colours go to the end, so a palette longer than its first row must be unfolded for them
    // to be seen. For a duplicate or a full palette the list stays as it is.
    setPalette(kind, addToPalette(colours, colour));
    setIsOpen(true);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields
    <div className="palette" role="group" aria-labelledby={headingId}>
      <span id={headingId}>{label}</span>
      <div className="swatches">
        {kind === "fill" && (
          <Swatch colour={null} label="No fill" pressed={value === null} onPick={() => onPick(null)} />
        )}
        {(isOpen ? colours : row).map((colour) => (
          <Swatch
            key={colour}
            colour={colour}
            label={`${label} ${colour}`}
            help={colour}
            pressed={colour === current}
            onPick={() => onPick(colour)}
          />
        ))}
      </div>
      <div className="tools">
        <BarButton
          small
          icon="addColour"
          label={`Add ${name}`}
          help="Add colour"
          onClick={() => chooser.current?.click()}
        />
        <ColourInput
          ref={chooser}
          unseen
          label={`Add ${name}`}
          value={current}
          onPick={(colour) => {
            // The palette comes first, then the pick. When the palette is full the colour isn't
            // added, but it is still picked.
            add(colour);
            onPick(colour);
          }}
        />
        <BarButton
          small
          icon="zoomOut"
          label={`Remove ${name} from palette`}
          help="Remove colour from palette"
          disabled={!canRemoveFromPalette(colours, current)}
          onClick={() => setPalette(kind, removeFromPalette(colours, current!))}
        />
        <BarButton
          small
          icon="copy"
          label={`Copy ${name} into palette`}
          help="Copy colour into palette"
          disabled={!canAddToPalette(colours, current)}
          onClick={() => add(current!)}
        />
        {colours.length > row.length && (
          <BarButton
            small
            icon={isOpen ? "chevronUp" : "chevronDown"}
            label={isOpen ? `Fewer ${name}s` : `More ${name}s`}
            help={isOpen ? "Less" : "More"}
            onClick={() => setIsOpen(!isOpen)}
          />
        )}
      </div>
    </div>
  );
}
