/*
 * Shows the facts of one markup, with its subject and layer as fields that can be changed. Edits
 * go to the engine under the row's id. The component keeps no copy of them, so a new value appears
 * once it comes back in the row.
 */
import { fullTime, shortTime, timeOf, typeLabel } from "@app/markuplist/comments/comments";
import { isFixed, type MarkupRow } from "@app/model/markupRow";
import { statusTone } from "@app/model/review-statuses/statusTone";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine, engineInFront } from "@app/state/engine-access/adapterAccess";
import type { MarkupEdit } from "@app/state/engine-access/operations/edits";
import { Choice } from "@app/widgets/field/choices";
import { TypedField } from "@app/widgets/field/TypedField";
import { StatusDot } from "@app/widgets/status";
import { type Annotation, REVIEW_STATUS_NAMES } from "@quorvel/annotations/model/markupRecord";

/**
 * Lets the subject field work out the markup with the typed text, apart from the actual update
 * that `change` makes.
 */
const withEdit = (markup: Annotation, edit: MarkupEdit) => engineInFront().markupWithEdit(markup, edit);

/** Everything else that is known of a markup. */
export function CommentDetails({ row, now }: { readonly row: MarkupRow; readonly now: number }) {
  const layers = useAppStore((state) => state.layers);
  // The row's own layer comes first, so it can be chosen even if the list of layers lacks it. The
  // set removes the repetition: a row on "B" with layers "A" and "B" gives "B", "A".
  const names = [...new Set([row.layer, ...layers.map(({ name }) => name)])];
  const isDisabled = isFixed(row);
  // Takes only the property that changed, so an edit of the layer doesn't send the subject along.
  const change = (edit: MarkupEdit) =>
    callEngine("Changing the markup", (adapter) => adapter.updateMarkups([row.id], edit));
  // The names serve as React keys below and must differ from each other. Scale appears only for a
  // row with a measurement, and an empty scale reads "None".
  const facts = [
    ["Type", typeLabel(row.kind)],
    ["Page", String(row.page)],
    ...(row.measurement ? [["Scale", row.measurement.scale || "None"]] : []),
    ["Created", fullTime(timeOf(row.created))],
    ["Changed", fullTime(timeOf(row.modified))],
  ];
  // The subject is trimmed both on commit and in `becomes`, so that the two agree: " Door " is
  // "Door" in each. While it is empty, the type label stands in as the placeholder. The history is
  // left out when it has no entries, and entries that were imported are marked with "(file)".
  return (
    <section className="details" aria-label="Details">
      <dl>
        <dt>Subject</dt>
        <dd>
          <TypedField
            small
            label="Subject"
            value={row.subject}
            placeholder={typeLabel(row.kind)}
            disabled={isDisabled}
            read={(text) => text.trim()}
            onCommit={(subject) => change({ subject })}
            about={{ id: row.id, becomes: (markup, text) => withEdit(markup, { subject: text.trim() }) }}
          />
        </dd>
        <dt>Layer</dt>
        <dd>
          <Choice
            small
            label="Layer"
            value={row.layer}
            choices={names.map((name) => ({ value: name, label: name }))}
            disabled={isDisabled}
            onChange={(layer) => change({ layer })}
          />
        </dd>
        {facts.map(([name, value]) => (
          <div key={name} className="fact">
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {row.statusHistory.length > 0 && (
        <>
          <h4>Status history</h4>
          <ul>
            {row.statusHistory.map(({ status, author, date, imported }, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a history only grows at its end
              <li key={place}>
                <StatusDot tone={statusTone("Review", REVIEW_STATUS_NAMES[status])} />
                <span className="cut">
                  {REVIEW_STATUS_NAMES[status]}, {author}
                </span>
                <span className="quiet" title={imported ? "From the loaded file, not verified" : undefined}>
                  {shortTime(timeOf(date), now)}
                  {imported && " (file)"}
                </span>
              </li>
            ))}
          </ul>
        </>
      )}
    </section>
  );
}
