/**
 * Maps each pair of id and name to an `option`; the id also serves as the React key, so it must be
 * unique.
 */
interface NamedOptionsProps {
  items: readonly { id: string; name: string }[]
}

/** The options of a `select`. */
export function NamedOptions({ items }: NamedOptionsProps) {
  return items.map(({ id, name }) => (
    <option key={id} value={id}>
      {name}
    </option>
  ))
}
