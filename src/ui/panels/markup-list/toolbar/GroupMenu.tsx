import {
  GROUP_FIELDS,
  type GroupField,
  MAX_GROUP_LEVELS,
  withGroupLevel,
} from "@app/markuplist/table-model/tableGroups";
import { countText } from "@app/model/wording";
import { closePopup, togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Choice, type FieldChoice } from "@app/widgets/field/choices";
import { Popup } from "@app/widgets/popup/Popup";
import { useRef } from "react";

interface GroupMenuProps {
  readonly levels: readonly GroupField[];
  readonly onChange: (levels: readonly GroupField[]) => void;
}

export function GroupMenu({ levels, onChange }: GroupMenuProps) {
  const button = useRef<HTMLButtonElement>(null);
  const isOpen = useIsPopupOpen("table-group");
  const places = Array.from({ length: Math.min(MAX_GROUP_LEVELS, levels.length + 1) }, (_, place) => place);
  return (
    <>
      <BarButton
        ref={button}
        icon="groupRows"
        label={levels.length > 0 ? `Group, ${countText(levels.length, "level")}` : "Group"}
        help="Group"
        word="Group"
        pressed={levels.length > 0}
        opens={isOpen}
        onClick={() => togglePopup("table-group")}
      />
      {isOpen && (
        <Popup anchor={button} label="Group" onClose={closePopup}>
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
        </Popup>
      )}
    </>
  );
}

/** What the levels above don't take. */
function levelChoices(levels: readonly GroupField[], place: number): readonly FieldChoice<GroupField | "">[] {
  const free = GROUP_FIELDS.filter(({ id }) => !levels.slice(0, place).includes(id));
  const fields = free.map(({ id, label }) => ({
    value: id,
    label: place === 0 ? label : `Then ${label.toLowerCase()}`,
  }));
  return [{ value: "", label: place === 0 ? "No groups" : "Then nothing" }, ...fields];
}
