import { type RefObject, useState } from "react";
import type { Finding } from "./finding";
import { IconButton } from "./IconButton";

interface SearchFormProps {
  readonly finding: Finding;
  readonly field: RefObject<HTMLInputElement | null>;
}

export function SearchForm({ finding, field }: SearchFormProps) {
  const [query, setQuery] = useState("");
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        finding.find(query);
      }}
    >
      <input
        ref={field}
        type="search"
        aria-label="Search"
        placeholder="Search"
        value={query}
        onChange={({ target }) => {
          setQuery(target.value);
          if (target.value === "") finding.find("");
        }}
      />
      <IconButton label="Previous hit" icon="chevronUp" onClick={() => finding.find(query, -1)} />
      <IconButton label="Next hit" icon="chevronDown" onClick={() => finding.find(query)} />
      {finding.query && (
        <output>
          {finding.current + 1} / {finding.count}
        </output>
      )}
    </form>
  );
}
