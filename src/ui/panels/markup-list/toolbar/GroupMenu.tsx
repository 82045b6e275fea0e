/*
 * Lets people pick the fields by which the list is grouped, one level under the other. The levels
 * come in as props; a pick goes through `withGroupLevel`, and the new list leaves by `onChange`
 * for the caller to store. `levelChoices` limits what each level offers by what the levels above
 * it hold.
 */
import {
  GROUP_FIELDS,
  type GroupField,
  MAX_GROUP_LEVELS,
  withGroupLevel,
} from "@app/markuplist/table-model/tableGroups";
import { countText } from "@app/model/wording";
import { Choice, type FieldChoice } from "@app/widgets/field/choices";
import { PopupButton } from "@app/widgets/popup/PopupButton";

interface GroupMenuProps {
  readonly levels: readonly GroupField[];
  readonly onChange: (levels: readonly GroupField[]) => void;
}

export function GroupMenu({ levels, onChange }: GroupMenuProps) {
  // One place more than there are levels, so that a further one can be added, until the maximum is
  // reached. Without groups there is a single place, which reads "No groups".
  const places = Array.from({ length: Math.min(MAX_GROUP_LEVELS, levels.length + 1) }, (_, place) => place);
  return (
    <PopupButton
      popup="table-group"
      title="Group"
      icon="groupRows"
      label={levels.length > 0 ? `Group, ${countText(levels.length, "level")}` : "Group"}
      help="Group"
      word="Group"
      pressed={levels.length > 0}
    >
      <fieldset className="group-levels">
        <legend>Group by</legend>
        {places.map((place) => (
          <Choice
            key={place}
            label={`Group level ${place + 1}`}
            value={levels[place] ?? ""}
            choices={levelChoices(levels, place)}
            onChange={(field) => onChange(withGroupLevel(levels, place, field || null))}
          />
        ))}
      </fieldset>
    </PopupButton>
  );
}

/** What the levels above don't take. */
function levelChoices(levels: readonly GroupField[], place: number): readonly FieldChoice<GroupField | "">[] {
  // Only the levels above count. A field that a lower level holds is still offered here.
  const free = GROUP_FIELDS.filter(({ id }) => !levels.slice(0, place).includes(id));
  const fields = free.map(({ id, label }) => ({
    value: id,
    label: place === 0 ? label : `Then ${label.toLowerCase()}`,
  }));
  return [{ value: "", label: place === 0 ? "No groups" : "Then nothing" }, ...fields];
}
