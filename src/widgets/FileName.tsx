import { classNames } from "./classNames";

/** Long enough for a revision and the ending, as in "rev P04.pdf". */
const END_LETTERS = 11;

interface FileNameProps {
  readonly name: string;
  readonly className?: string;
  readonly title?: string;
}

/** A name that is cut in its middle where there is no room: issues of one drawing often differ at the end only. */
export function FileName({ name, className, title }: FileNameProps) {
  const letters = [...name];
  return (
    // Its two parts would be read out as two words.
    <span className={classNames("file-name", className)} title={title} dir="auto" role="img" aria-label={name}>
      <span className="cut">{letters.slice(0, -END_LETTERS).join("")}</span>
      <span>{letters.slice(-END_LETTERS).join("")}</span>
    </span>
  );
}
