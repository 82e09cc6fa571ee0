/** Creates the results that windows receive. */

export function done<Status extends string, Fields extends object>(status: Status, fields: Fields) {
  return { success: true as const, status, error: null, ...fields };
}

export function failed<Status extends string>(status: Status, error: string) {
  return { success: false as const, status, error };
}
