/*
 * Lists the drawings of a session and lets a permitted person add another. Everything shown is
 * worked out on each render from the session's snapshot and the live view, and the only state kept
 * here is whether an upload is running. Clicks go to the client, whose failures are passed to the
 * app's failure messages. Once the session is over, the counts of people and the add button go,
 * but drawings can still be picked.
 */
import { isPdfFile } from "@app/model/pdfFiles";
import { showToast } from "@app/state/app-store/toasts";
import { FileButton } from "@app/widgets/button/FileButton";
import { Icon } from "@app/widgets/Icon";
import { Section } from "@app/widgets/Panel";
import { Pill } from "@app/widgets/status";
import { useState } from "react";
import { showFailure, tellFailure } from "../../tellFailure";
import type { LiveSessionClient } from "../client/LiveSessionClient";
import type { LiveView } from "../client/liveStore";
import type { RevitSheet } from "../protocol/sessionRecords";
import type { SessionFacts } from "../shared-markups/sessionFacts";
import { drawingOfFile } from "./startingSession";

export interface DockPartProps {
  readonly client: LiveSessionClient;
  readonly view: LiveView;
  readonly session: SessionFacts;
  /** The session has ended for this person. */
  readonly isOver: boolean;
}

export function DockDrawings({ client, view, session, isOver }: DockPartProps) {
  const [isAdding, setIsAdding] = useState(false);
  // Only the first picked file is taken, and the list must hold at least one.
  const add = async ([file]: readonly File[]) => {
    // This check comes before the busy flag is set, so a refused file never leaves the button
    // busy.
    if (!isPdfFile(file!)) return showToast("Only PDF drawings can be added.", "error");
    setIsAdding(true);
    try {
      // The bytes are read in full before addDocument is called, so a file that can't be read
      // fails without anything being asked of the client.
      await client.addDocument(file!.name, await drawingOfFile(file!).read());
    } catch (error) {
      showFailure(error);
    } finally {
      setIsAdding(false);
    }
  };
  return (
    <Section title="Drawings">
      <ul>
        {session.documents.map(({ id, name, revit }) => {
          // The person looking is counted too when online in this drawing. Zero hides the count.
          const here = isOver ? 0 : session.attendees.filter((person) => person.online && person.docId === id).length;
          const unread = view.unreadByDoc[id] ?? 0;
          return (
            <li key={id}>
              <button
                type="button"
                className="list-row"
                aria-current={view.docId === id || undefined}
                onClick={() => tellFailure(client.openDocument(id))}
              >
                <span className="cut fill" title={name}>
                  {name}
                </span>
                {revit && <Pill text="Revit" help={revitText(revit)} />}
                {here > 0 && (
                  <span className="count" title="People here">
                    <Icon name="people" size={14} />
                    {here}
                  </span>
                )}
                {unread > 0 && (
                  <span className="badge" title="New comments">
                    {unread}
                    <span className="unseen"> new</span>
                  </span>
                )}
              </button>
            </li>
          );
        })}
      </ul>
      {client.canDo("addDocuments") && !isOver && (
        <div className="after-list">
          <FileButton label="Drawing to add" accept=".pdf,application/pdf" icon="zoomIn" busy={isAdding} onPick={add}>
            Add a drawing
          </FileButton>
        </div>
      )}
    </Section>
  );
}

/**
 * Missing parts are dropped together with their separators. Number "A101", name "Plan" and model
 * "Tower" give "From Revit: A101 - Plan (Tower)", the model alone gives "From Revit: (Tower)", and
 * nothing at all gives "From Revit".
 */
function revitText({ sheetNumber, sheetName, modelTitle }: RevitSheet): string {
  const sheet = [sheetNumber, sheetName].filter(Boolean).join(" - ");
  const told = [sheet, modelTitle && `(${modelTitle})`].filter(Boolean).join(" ");
  return told ? `From Revit: ${told}` : "From Revit";
}
