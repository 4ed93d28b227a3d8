interface NamedOptionsProps {
  of: readonly { id: string; name: string }[]
}

/** The entries of a `select`, by their names. */
export function NamedOptions({ of }: NamedOptionsProps) {
  return of.map(({ id, name }) => (
    <option key={id} value={id}>
      {name}
    </option>
  ))
}
