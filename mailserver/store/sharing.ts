export type Rights<Right extends string> = Record<Right, boolean>

/** Who may do what with a shared object, by account id. */
export type Shares<Right extends string> = Map<string, Rights<Right>>

export function allRights<Right extends string>(names: readonly Right[], value = true): Rights<Right> {
  return Object.fromEntries(names.map((name) => [name, value])) as Rights<Right>
}
