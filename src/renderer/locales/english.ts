/**
 * The English texts of a Korean file: the same keys. Korean has one form for every number, `name_other`; English has
 * `name_one` beside it. Screens ask for `name` with a `count`.
 */
export type English<Korean> = {
  [Key in keyof Korean]: Korean[Key] extends string ? string : English<Korean[Key]>;
} & {
  [Key in keyof Korean as Key extends `${infer Name}_other` ? `${Name}_one` : never]: string;
};
