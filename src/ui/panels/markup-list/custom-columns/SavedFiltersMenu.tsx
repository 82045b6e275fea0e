/*
 * Draws the button and popup for saved filters: apply one, delete one, or save the filter now in
 * use under a name. The helpers return a changed set of definitions, which goes to the owner
 * through onChange. Applying is left to onApply, so this component never alters the list's filter
 * itself.
 */
import { newListId } from "@app/markuplist/table-model/customColumns";
import { deleteSavedFilter, saveNamedFilter } from "@app/markuplist/table-model/savedFilters";
import type { MarkupListState } from "@app/markuplist/table-model/storedList";
import { COLUMN_LIMITS, type ColumnStore, type SavedFilter } from "@app/model/custom-columns/columnTypes";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { Form } from "@app/widgets/field/Form";
import { useState } from "react";
import { BesideTablePopup, usePopupToggle } from "../toolbar/BesideTablePopup";

/**
 * Definitions and the running filter come from the owner, and both kinds of change go back to it
 * through callbacks.
 */
interface SavedFiltersMenuProps {
  readonly defs: ColumnStore;
  readonly onChange: (defs: ColumnStore) => void;
  /**
   * The parts of the list's state that a saved filter is made from: the general filter and those
   * on custom columns.
   */
  readonly current: Pick<MarkupListState, "filter" | "customFilters">;
  readonly onApply: (filter: SavedFilter) => void;
}

/**
 * The name and the error are kept here and not inside the popup, so a half-typed name is still
 * there after closing and reopening it.
 */
export function SavedFiltersMenu({ defs, onChange, current, onApply }: SavedFiltersMenuProps) {
  const { anchor, isOpen, setIsOpen } = usePopupToggle();
  const [name, setName] = useState("");
  const [error, setError] = useState("");
  // Saves what current holds at the moment of submitting. When it is refused, the definitions and
  // the typed name stay as they are and the reason is shown.
  const save = () => {
    const saved = saveNamedFilter(defs, name, current.filter, current.customFilters, newListId("f"));
    setError(saved.ok ? "" : saved.reason);
    if (!saved.ok) return;
    // saved.defs is the complete new set, so it is passed on without merging.
    onChange(saved.defs);
    setName("");
  };
  return (
    <>
      <BarButton
        ref={anchor}
        icon="savedFilters"
        label="Saved filters"
        opens={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      />
      {isOpen && (
        <BesideTablePopup anchor={anchor} label="Saved filters" onClose={() => setIsOpen(false)}>
          {defs.filters.length > 0 && (
            <section>
              <h3>Saved</h3>
              <ul>
                {defs.filters.map((filter) => (
                  <li key={filter.id}>
                    <button
                      type="button"
                      className="saved-filter cut fill"
                      onClick={() => {
                        // Applying closes the popup, while deleting leaves it open so that more
                        // filters can be removed.
                        onApply(filter);
                        setIsOpen(false);
                      }}
                    >
                      {filter.name}
                    </button>
                    <BarButton
                      small
                      icon="trash"
                      label={`Delete filter ${filter.name}`}
                      help="Delete"
                      onClick={() => onChange(deleteSavedFilter(defs, filter.id))}
                    />
                  </li>
                ))}
              </ul>
            </section>
          )}
          <section>
            <h3>Save the current filter</h3>
            <Form onSubmit={save}>
              <input
                className="input whole"
                aria-label="Filter name"
                placeholder="Name"
                maxLength={COLUMN_LIMITS.name}
                autoComplete="off"
                value={name}
                onChange={({ target }) => setName(target.value)}
              />
              {error && (
                <p className="error whole" role="alert">
                  {error}
                </p>
              )}
              <Button submits>Save filter</Button>
            </Form>
          </section>
        </BesideTablePopup>
      )}
    </>
  );
}
