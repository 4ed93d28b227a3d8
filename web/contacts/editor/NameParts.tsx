import { nameKinds } from '../../../shared/contacts/contact-structures.ts'
import { Field } from '../../ui/Field.tsx'
import { ComponentsField } from './ComponentsField.tsx'
import { hasNameParts, namePart, withNamePart, withNameParts } from './contact-form.ts'
import type { SectionProps } from './section-props.ts'

const BASIC = [
  { kind: 'given', label: 'First name', autoComplete: 'given-name' },
  { kind: 'surname', label: 'Last name', autoComplete: 'family-name' },
  { kind: 'given2', label: 'Middle name', autoComplete: 'off' },
  { kind: 'title', label: 'Prefix', autoComplete: 'off' },
  { kind: 'generation', label: 'Suffix', autoComplete: 'off' },
]

const [GIVEN, SURNAME, ...OTHERS] = BASIC

/** The first and last name, where a name is edited by its parts. */
export function FirstAndLastName({ form }: SectionProps) {
  return <BasicParts form={form} parts={[GIVEN!, SURNAME!]} isFirst />
}

interface BasicPartsProps extends SectionProps {
  parts: typeof BASIC
  /** The dialog begins there. */
  isFirst?: boolean
}

function BasicParts({ form: { values, initialValues, change }, parts, isFirst }: BasicPartsProps) {
  return (
    <div className="field-pair">
      {parts.map(({ kind, label, autoComplete }, index) => (
        <Field key={kind} label={label}>
          <input
            type="text"
            data-autofocus={(isFirst && index === 0) || undefined}
            autoComplete={autoComplete}
            maxLength={1000}
            value={namePart(values.structuredName, kind)}
            onChange={(event) => change(withNamePart(initialValues, values, kind, event.target.value))}
          />
        </Field>
      ))}
    </div>
  )
}

export function NameParts({ form }: SectionProps) {
  const { values, initialValues, change } = form
  const { structuredName } = values
  const hasOthers = structuredName.components.some(({ kind }) => !BASIC.some((one) => one.kind === kind))
  return (
    <section className="card" aria-label="Name details">
      <h3>Name details</h3>
      <BasicParts form={form} parts={hasNameParts(initialValues) ? OTHERS : BASIC} />
      <p className="note">
        Other programs and phones go by these. The full name above follows, except for what it says of its own.
      </p>
      {hasOthers && (
        <details>
          <summary>Other saved name details</summary>
          <ComponentsField
            label="Name"
            structure={structuredName}
            kinds={nameKinds}
            usual="given"
            onChange={(changed) => change(withNameParts(initialValues, values, changed))}
          />
        </details>
      )}
    </section>
  )
}
