/*
 * Draws the form for a search in added files and holds no state of its own: the query, the file
 * count and the progress come in as props, and each action goes out through a callback. While
 * `busy` has a text, progress takes the place of the outcome, and adding and finding are switched
 * off. The query can still be typed then.
 */
import "./filesForm.css";
import { countText } from "@app/model/wording";
import { Button } from "@app/widgets/button/Button";
import { Form } from "@app/widgets/field/Form";
import { Progress } from "@app/widgets/notices";
import { type AddedFile, pickFolder, pickPdfs } from "./addedFiles";

interface FilesFormProps {
  readonly label: string;
  readonly placeholder: string;
  readonly maxLength: number;
  readonly query: string;
  readonly fileCount: number;
  /** What is being done; null while nothing is. */
  readonly busy: string | null;
  /** What came of it. */
  readonly message: string | null;
  readonly onQuery: (query: string) => void;
  /**
   * Gets no argument, so the caller has to use the query that it holds itself.
   */
  readonly onFind: () => void;
  readonly onCancel: () => void;
  readonly onAdd: (files: readonly AddedFile[]) => void;
  readonly onClear: () => void;
}

/** Asks what to look for, and in which files. */
export function FilesForm(props: FilesFormProps) {
  const { label, placeholder, maxLength, query, fileCount, busy, message, onAdd } = props;
  const isBusy = busy !== null;
  // A query of spaces alone doesn't count, though `onQuery` hands the text on untrimmed.
  const canFind = !isBusy && query.trim() !== "";
  return (
    <Form
      className="files-form"
      onSubmit={() => {
        // Tested here as well as on the button, so that a submit from elsewhere starts nothing
        // while work is under way.
        if (canFind) props.onFind();
      }}
    >
      <input
        className="input"
        aria-label={label}
        placeholder={placeholder}
        maxLength={maxLength}
        value={query}
        spellCheck={false}
        autoComplete="off"
        onChange={({ target }) => props.onQuery(target.value)}
      />
      <div className="choices">
        <Button disabled={isBusy} onClick={() => pickPdfs(onAdd)}>
          Add files
        </Button>
        <Button disabled={isBusy} onClick={() => void pickFolder(onAdd)}>
          Add a folder
        </Button>
        <Button kind="primary" submits disabled={!canFind}>
          Find
        </Button>
      </div>
      {isBusy ? (
        <Progress label={busy} onCancel={props.onCancel} />
      ) : (
        <div className="outcome">
          <p className="quiet fill" role="status">
            {message ?? `${countText(fileCount, "file")} added`}
          </p>
          {fileCount > 0 && (
            <Button kind="link" onClick={props.onClear}>
              Clear
            </Button>
          )}
        </div>
      )}
    </Form>
  );
}
