/*
 * Edits the components of a structured name through one input per part. The first and last name
 * can appear apart from the rest, and both places share the same inputs and write to the same form
 * values. Each edit passes the initial and the current values to a helper, whose result is applied
 * as the form change.
 */
import { nameKinds } from '../../../shared/contacts/contact-structures.ts'
import { Field } from '../../ui/Field.tsx'
import { ComponentsField } from './ComponentsField.tsx'
import { isEditedByParts, namePart, withNamePart, withNameStructure } from './contact-form.ts'
import type { SectionProps } from './section-props.ts'

const BASIC_PARTS = [
  { kind: 'given', label: 'First name', autoComplete: 'given-name' },
  { kind: 'surname', label: 'Last name', autoComplete: 'family-name' },
  { kind: 'given2', label: 'Middle name', autoComplete: 'off' },
  { kind: 'title', label: 'Prefix', autoComplete: 'off' },
  { kind: 'generation', label: 'Suffix', autoComplete: 'off' },
]

/**
 * Relies on the order above: the first two entries are the first and last name, and the middle
 * name, prefix and suffix remain.
 */
const [GIVEN, SURNAME, ...OTHER_PARTS] = BASIC_PARTS

/** The fields for the first and last name, if they are edited separately. */
export function FirstAndLastName({ form }: SectionProps) {
  return <BasicParts form={form} parts={[GIVEN!, SURNAME!]} hasAutofocus />
}

interface BasicPartsProps extends SectionProps {
  parts: typeof BASIC_PARTS
  /** Whether the first field gets the focus when the dialog opens. */
  hasAutofocus?: boolean
}

/**
 * The inputs hold no state of their own. They read their part from the structured name on every
 * render, so a change made elsewhere in the form shows up here.
 */
function BasicParts({ form: { values, initialValues, change }, parts, hasAutofocus }: BasicPartsProps) {
  return (
    <div className="field-pair">
      {parts.map(({ kind, label, autoComplete }, index) => (
        <Field key={kind} label={label}>
          <input
            type="text"
            data-autofocus={(hasAutofocus && index === 0) || undefined}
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

/**
 * When the name is edited by parts, the first two fields are left out here because
 * FirstAndLastName offers them. Otherwise all five appear. One component of a kind outside these
 * five is enough to show the details below, which then edit the whole structure, including the
 * basic parts.
 */
export function NameParts({ form }: SectionProps) {
  const { values, initialValues, change } = form
  const { structuredName } = values
  const hasOtherComponents = structuredName.components.some(
    ({ kind }) => !BASIC_PARTS.some((part) => part.kind === kind),
  )
  return (
    <section className="card" aria-label="Name details">
      <h3>Name details</h3>
      <BasicParts form={form} parts={isEditedByParts(initialValues) ? OTHER_PARTS : BASIC_PARTS} />
      <p className="note">
        Phones and other programs display these fields. If the full name above contains them, it is updated too.
      </p>
      {hasOtherComponents && (
        <details>
          <summary>Other saved name details</summary>
          <ComponentsField
            label="Name"
            structure={structuredName}
            kinds={nameKinds}
            defaultKind="given"
            onChange={(changed) => change(withNameStructure(initialValues, values, changed))}
          />
        </details>
      )}
    </section>
  )
}
