/*
 * Edits an ordered list of typed components, such as the parts of a name or address. It holds no
 * state: each edit builds a new structure and hands it to `onChange`, and the parent passes it
 * back as a prop. Rows are identified by the key of their component, so that inputs keep their
 * focus when rows move. The separator can be edited only while the displayed order is in use.
 */
import type { ContactComponent, ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { ComponentInput } from './ComponentInput.tsx'
import { blankComponent, MAX_ROWS } from './contact-form.ts'

interface ComponentsFieldProps {
  /** For example "Name" or "Address 2". */
  label: string
  structure: ContactStructure
  /**
   * The kinds to choose from. A stored kind that isn't among them gets its own option in its row;
   * otherwise the select couldn't show it.
   */
  kinds: readonly { kind: string; label: string }[]
  /** The kind of new components. */
  defaultKind: string
  /**
   * Receives the whole structure, not just the changed part.
   */
  onChange(structure: ContactStructure): void
}

/** Edits the components of a name or address. Empty ones are removed when the contact is saved. */
export function ComponentsField({ label, structure, kinds, defaultKind, onChange }: ComponentsFieldProps) {
  const { components, ordered, separator } = structure
  // For use within a sentence: "Address 2" gives "Move address 2 field 1 up".
  const lowerCaseLabel = label.toLowerCase()
  // Spreads the structure, so that `ordered`, `separator` and other properties survive a change of
  // components.
  const update = (changed: ContactComponent[]) => onChange({ ...structure, components: changed })
  // Finds the component by key, since its index changes when rows move. The others keep their
  // identity.
  const change = (key: string, changes: Partial<ContactComponent>) =>
    update(components.map((component) => (component.key === key ? { ...component, ...changes } : component)))
  // `to` must be a valid index. The buttons ensure this by being disabled at both ends; -1 would
  // count from the end of the array.
  const move = (index: number, to: number) => {
    const reordered = [...components]
    // The inner `splice` runs first, so `to` refers to the list without the moved component. For
    // [a, b, c], moving 0 to 1 leaves [b, c] and then gives [b, a, c]. Moving 2 to 1 leaves [a, b]
    // and gives [a, c, b].
    reordered.splice(to, 0, ...reordered.splice(index, 1))
    update(reordered)
  }
  return (
    <div className="form">
      {components.map(({ key, kind, value }, index) => (
        <div key={key} className="editable-row">
          <div className="editable-fields">
            <Field label="Field">
              <select
                aria-label={`${label} field ${index + 1} kind`}
                value={kind}
                onChange={(event) => change(key, { kind: event.target.value })}
              >
                {kinds.map((option) => (
                  <option key={option.kind} value={option.kind}>
                    {option.label}
                  </option>
                ))}
                {!kinds.some((option) => option.kind === kind) && <option value={kind}>{kind}</option>}
              </select>
            </Field>
            <Field label="Value">
              <ComponentInput
                aria-label={`${label} field ${index + 1} value`}
                value={value}
                onChange={(value) => change(key, { value })}
              />
            </Field>
          </div>
          <IconButton
            name="chevron-up"
            label={`Move ${lowerCaseLabel} field ${index + 1} up`}
            disabled={index === 0}
            onClick={() => move(index, index - 1)}
          />
          <IconButton
            name="chevron-down"
            label={`Move ${lowerCaseLabel} field ${index + 1} down`}
            disabled={index === components.length - 1}
            onClick={() => move(index, index + 1)}
          />
          <IconButton
            name="x"
            label={`Remove ${lowerCaseLabel} field ${index + 1}`}
            onClick={() => update(components.filter((component) => component.key !== key))}
          />
        </div>
      ))}
      <button
        type="button"
        className="link"
        disabled={components.length >= MAX_ROWS}
        onClick={() => update([...components, blankComponent(defaultKind)])}
      >
        Add {lowerCaseLabel} field
      </button>
      {components.length > 0 && (
        <CheckField
          label="Use this order for display"
          checked={ordered}
          onChange={(event) => onChange({ ...structure, ordered: event.target.checked })}
        />
      )}
      {components.length > 0 && ordered && (
        <Field label="Default separator">
          <input
            type="text"
            aria-label={`${label} default separator`}
            maxLength={100}
            value={separator}
            onChange={(event) => onChange({ ...structure, separator: event.target.value })}
          />
        </Field>
      )}
    </div>
  )
}
