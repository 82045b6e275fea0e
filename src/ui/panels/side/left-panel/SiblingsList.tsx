/*
 * Lists the names that the desktop bridge gives for the drawing in front and opens one on a click.
 * A change of that drawing's token asks for a new list. Nothing is drawn while a set is open,
 * without a drawing in front, or when no names came.
 */
import { useDrawingSet } from "@app/commands/drawing-set/open-set/openSet";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { FileName } from "@app/widgets/FileName";
import { Icon } from "@app/widgets/Icon";
import { Section } from "@app/widgets/Panel";
import { useEffect, useState, useSyncExternalStore } from "react";

const MAX_NAMES = 2000;

/** The other drawings in the folder of the drawing in front. Only the desktop knows them. */
export function SiblingsList() {
  const { set } = useDrawingSet();
  const token = useSyncExternalStore(onFrontChange, () => frontDrawing()?.token ?? null);
  const [names, setNames] = useState<readonly string[]>([]);
  const [isOpen, setIsOpen] = useState(true);
  const siblings = window.quorvelDesktop?.siblings;
  useEffect(() => {
    // Answers may arrive out of order. The cleanup marks the older request, so a slow list cannot
    // replace that of a newer drawing.
    let isCurrent = true;
    // A failed request, a missing bridge and a missing token all give an empty list, which hides
    // the section.
    const list = siblings && token ? siblings.list(token).catch(() => []) : Promise.resolve([]);
    void list.then((found) => isCurrent && setNames(found.slice(0, MAX_NAMES)));
    return () => {
      isCurrent = false;
    };
  }, [siblings, token]);
  if (set || !token || names.length === 0) return null;
  return (
    <div className="siblings">
      <Section title="Other drawings in this folder" open={isOpen} onToggle={() => setIsOpen(!isOpen)}>
        <ul>
          {names.map((name) => (
            <li key={name}>
              <button
                type="button"
                className="list-row"
                title={name}
                onClick={onFirstClick(() => siblings?.open(token, name))}
              >
                <Icon name="file" size={14} />
                <FileName name={name} />
              </button>
            </li>
          ))}
        </ul>
      </Section>
    </div>
  );
}
