import { nameKinds } from '../../../shared/contact-structures.ts'
import { Field } from '../../ui/Field.tsx'
import { ComponentsField } from './ComponentsField.tsx'
import { namePart, withNamePart } from './contact-form.ts'
import type { SectionProps } from './section.ts'

const BASIC = [
  { kind: 'given', label: 'First name', autoComplete: 'given-name' },
  { kind: 'surname', label: 'Last name', autoComplete: 'family-name' },
  { kind: 'given2', label: 'Middle name', autoComplete: 'off' },
  { kind: 'title', label: 'Prefix', autoComplete: 'off' },
  { kind: 'generation', label: 'Suffix', autoComplete: 'off' },
]

export function NameParts({ form: { values, change } }: SectionProps) {
  const { structuredName } = values
  const hasOthers = structuredName.components.some(({ kind }) => !BASIC.some((one) => one.kind === kind))
  return (
    <section className="card" aria-label="Name details">
      <h3>Name details</h3>
      <div className="field-pair">
        {BASIC.map(({ kind, label, autoComplete }) => (
          <Field key={kind} label={label}>
            <input
              type="text"
              autoComplete={autoComplete}
              maxLength={1000}
              value={namePart(structuredName, kind)}
              onChange={(event) => change(withNamePart(values, kind, event.target.value))}
            />
          </Field>
        ))}
      </div>
      <p className="note">
        Use these when you want to store the parts of a name separately. The full name above stays as written unless it
        matches these fields.
      </p>
      {hasOthers && (
        <details>
          <summary>Other saved name details</summary>
          <ComponentsField
            label="Name"
            structure={structuredName}
            kinds={nameKinds}
            usual="given"
            mayBeEmpty
            onChange={(changed) => change({ structuredName: changed })}
          />
        </details>
      )}
    </section>
  )
}
