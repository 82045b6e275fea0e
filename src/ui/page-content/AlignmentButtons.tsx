/*
 * Shows left, centre and right as a row of segments and reports the one picked.
 */
import { horizontalAlignments } from "@app/widgets/bar-controls/textChoices";
import { Segments } from "@app/widgets/field/choices";

type Alignment = "left" | "centre" | "right";

interface AlignmentButtonsProps {
  readonly value: Alignment;
  readonly onChange: (value: Alignment) => void;
}

/**
 * `flatMap` drops "justify" from the values and from their type, which a plain `filter` might not.
 */
const CHOICES = horizontalAlignments.flatMap(({ value, ...choice }) =>
  value === "justify" ? [] : [{ ...choice, value }],
);

export function AlignmentButtons({ value, onChange }: AlignmentButtonsProps) {
  return <Segments label="Alignment" value={value} choices={CHOICES} onChange={onChange} />;
}
