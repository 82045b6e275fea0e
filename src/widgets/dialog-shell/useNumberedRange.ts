import { useSheetLabels } from "@app/state/panel-stores/hooks";
import { numberedRange } from "@quorvel/editing/pages/sequence/pageRanges";
import { useState } from "react";

/** A field whose range is read by page numbers alone: people can type labels in it, too. */
export function useNumberedRange(range: string, onChange: (range: string) => void) {
  const labels = useSheetLabels();
  const [typed, setTyped] = useState(range);
  return {
    value: numberedRange(typed, labels) === range ? typed : range,
    onChange({ target }: { readonly target: HTMLInputElement }) {
      setTyped(target.value);
      onChange(numberedRange(target.value, labels));
    },
  };
}
