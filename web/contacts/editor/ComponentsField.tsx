import type { ContactComponent, ContactStructure } from '../../../shared/contacts/contact-structures.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { blankComponent, MOST_ROWS } from './contact-form.ts'
import { PartInput } from './PartInput.tsx'

interface ComponentsFieldProps {
  /** "Name", or "Address 2". */
  label: string
  structure: ContactStructure
  kinds: readonly { kind: string; label: string }[]
  /** Which kind a new part is of. */
  usual: string
  onChange(structure: ContactStructure): void
}

/** The parts of a name or an address, in their order. Empty ones are left out when the form is sent. */
export function ComponentsField({ label, structure, kinds, usual, onChange }: ComponentsFieldProps) {
  const { components, ordered, separator } = structure
  const thing = label.toLowerCase()
  const show = (changed: ContactComponent[]) => onChange({ ...structure, components: changed })
  const change = (key: string, changes: Partial<ContactComponent>) =>
    show(components.map((one) => (one.key === key ? { ...one, ...changes } : one)))
  const move = (index: number, to: number) => {
    const moved = [...components]
    moved.splice(to, 0, ...moved.splice(index, 1))
    show(moved)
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
                {kinds.map((one) => (
                  <option key={one.kind} value={one.kind}>
                    {one.label}
                  </option>
                ))}
                {!kinds.some((one) => one.kind === kind) && <option value={kind}>{kind}</option>}
              </select>
            </Field>
            <Field label="Value">
              <PartInput
                aria-label={`${label} field ${index + 1} value`}
                value={value}
                onChange={(value) => change(key, { value })}
              />
            </Field>
          </div>
          <IconButton
            name="chevron-up"
            label={`Move ${thing} field ${index + 1} up`}
            disabled={index === 0}
            onClick={() => move(index, index - 1)}
          />
          <IconButton
            name="chevron-down"
            label={`Move ${thing} field ${index + 1} down`}
            disabled={index === components.length - 1}
            onClick={() => move(index, index + 1)}
          />
          <IconButton
            name="x"
            label={`Remove ${thing} field ${index + 1}`}
            onClick={() => show(components.filter((one) => one.key !== key))}
          />
        </div>
      ))}
      <button
        type="button"
        className="link"
        disabled={components.length >= MOST_ROWS}
        onClick={() => show([...components, blankComponent(usual)])}
      >
        Add {thing} field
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
