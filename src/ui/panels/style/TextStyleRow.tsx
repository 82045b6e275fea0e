/*
 * Renders a row of controls for the style flags and the two alignments of a text, or for some of
 * these groups. It holds no state: the look comes in, and a click hands out only the one property
 * that changed, for the parent to merge.
 */
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import {
  horizontalAlignments,
  type TextStyleFlag,
  textStyleFlags,
  verticalAlignments,
} from "@app/widgets/bar-controls/textChoices";
import { Segments } from "@app/widgets/field/choices";
import type { TextAlign, VerticalAlign } from "@quorvel/annotations/model/markupRecord";

/** How a text looks beside its font, size and colour. */
export type TextStyling = { readonly [flag in TextStyleFlag]?: boolean } & {
  /**
   * While the alignments are unset, the row shows left and top as chosen.
   */
  readonly align?: TextAlign;
  readonly verticalAlign?: VerticalAlign;
};

type Part = "flags" | "across" | "down";

interface TextStyleRowProps {
  /**
   * A missing flag counts as off: its button is not pressed, and a click on it sends true.
   */
  readonly look: TextStyling;
  readonly onChange: (change: TextStyling) => void;
  /**
   * Which groups are shown. They stand in the order flags, across, down, however this is listed.
   */
  readonly parts?: readonly Part[];
}

const ALL_PARTS: readonly Part[] = ["flags", "across", "down"];

/** Bold and its like, and where a text stands in its box. */
export function TextStyleRow({ look, onChange, parts = ALL_PARTS }: TextStyleRowProps) {
  return (
    <div className="text-style-row">
      {parts.includes("flags") && (
        // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields
        <span role="group" aria-label="Text style">
          {textStyleFlags.map(({ key, label, icon }) => (
            <BarButton
              key={key}
              icon={icon}
              label={label}
              pressed={look[key] === true}
              onClick={() => onChange({ [key]: !look[key] })}
            />
          ))}
        </span>
      )}
      {parts.includes("across") && (
        <Segments
          label="Text alignment"
          value={look.align ?? "left"}
          choices={horizontalAlignments}
          onChange={(align) => onChange({ align })}
        />
      )}
      {parts.includes("down") && (
        <Segments
          label="Vertical alignment"
          value={look.verticalAlign ?? "top"}
          choices={verticalAlignments}
          onChange={(verticalAlign) => onChange({ verticalAlign })}
        />
      )}
    </div>
  );
}
