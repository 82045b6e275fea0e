import { useEffect, useRef } from "react";
import type { Question } from "./talk";

interface QuestionBarProps extends Question {
  readonly answer: (typed: string | null) => void;
}

/** Asks a question; Enter agrees, unless something is lost by it, and Escape gives up. */
export function QuestionBar({ text, field, agree, loses, answer }: QuestionBarProps) {
  const first = useRef<HTMLInputElement & HTMLButtonElement>(null);
  useEffect(() => {
    let former: Element | null = null;
    // The click that led to the question gives the keyboard to the drawing first.
    const timer = setTimeout(() => {
      former = document.activeElement;
      first.current?.focus();
    });
    return () => {
      clearTimeout(timer);
      if (former instanceof HTMLElement) former.focus();
    };
  }, []);
  return (
    <form
      className="message"
      onSubmit={(event) => {
        event.preventDefault();
        answer(String(new FormData(event.currentTarget).get("answer") ?? ""));
      }}
      onKeyDown={({ key }) => key === "Escape" && answer(null)}
    >
      <span>{text}</span>
      {field && <input ref={first} name="answer" type={field} aria-label={text} autoComplete="off" />}
      <button ref={field || loses ? null : first} type="submit">
        {agree}
      </button>
      <button ref={loses ? first : null} type="button" onClick={() => answer(null)}>
        Cancel
      </button>
    </form>
  );
}
