/**
 * Grades length together with variety, counting lower case, upper case, digits and anything else
 * as four kinds: "Abcdefghijk1" has 12 characters of three kinds and is strong.
 */
export function passwordStrength(password: string): "" | "Weak" | "Medium" | "Strong" {
  if (!password) return "";
  const classes = [/[a-z]/, /[A-Z]/, /\d/, /[^a-zA-Z\d]/].filter((kind) => kind.test(password)).length;
  if (password.length >= 12 && classes >= 3) return "Strong";
  return password.length >= 8 && classes >= 2 ? "Medium" : "Weak";
}
