const BRITISH_TIME_ZONES = new Set([
  "Europe/London",
  "Europe/Belfast",
  "Europe/Jersey",
  "Europe/Guernsey",
  "Europe/Isle_of_Man",
  "GB",
  "GB-Eire",
]);

/** The locale that dates are shown in; undefined when the browser names no language. */
export function dateLocale(): string | undefined {
  const { languages = [], language } = globalThis.navigator ?? {};
  const first = [...languages, language].find((name) => name);
  // Browsers in Britain often report American English, which would swap day and month.
  if (first && /^en(-us)?$/i.test(first) && BRITISH_TIME_ZONES.has(localTimeZone())) return "en-GB";
  return first;
}

function localTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}
