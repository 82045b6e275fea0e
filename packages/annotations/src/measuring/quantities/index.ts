// What a markup measures stands beside its record, which keeps its label true.
export * from "../../model/quantities";
