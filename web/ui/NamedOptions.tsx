interface NamedOptionsProps {
  items: readonly { id: string; name: string }[]
}

/** The entries of a `select`, by their names. */
export function NamedOptions({ items }: NamedOptionsProps) {
  return items.map(({ id, name }) => (
    <option key={id} value={id}>
      {name}
    </option>
  ))
}
