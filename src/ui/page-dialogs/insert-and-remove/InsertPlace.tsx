/*
 * Renders the side and the page range as one phrase. It keeps no state: the side goes back through
 * onChange, and the range object is the one the caller got from usePageRangeText.
 */
import { PageRangeField, type usePageRangeText } from "@app/widgets/dialog-shell/PageRangeField";
import { Choice } from "@app/widgets/field/choices";

type Side = "before" | "after";

interface InsertPlaceProps {
  readonly where: Side;
  readonly onChange: (where: Side) => void;
  /**
   * Both sides need a label, so a caller can't leave one out.
   */
  readonly labels: { readonly [side in Side]: string };
  readonly range: ReturnType<typeof usePageRangeText>;
}

/** Before or after which pages something is inserted. */
export function InsertPlace({ where, onChange, labels, range }: InsertPlaceProps) {
  return (
    <div className="phrase">
      <Choice
        label="Before or after"
        value={where}
        onChange={onChange}
        choices={[
          { value: "before", label: labels.before },
          { value: "after", label: labels.after },
        ]}
      />
      <PageRangeField label="" range={range} />
    </div>
  );
}
