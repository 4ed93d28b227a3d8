/*
 * Edits the notes of a contact as rows with a multi-line input each, writing the changed list back
 * to the form. A note is required, so an added row has to be filled or removed before the
 * browser's form validation passes.
 */
import { EditableRows } from '../../ui/EditableRows.tsx'
import { Field } from '../../ui/Field.tsx'
import { blankNote, MAX_ROWS } from './contact-form.ts'
import type { SectionProps } from './section-props.ts'

export function Notes({ form: { values, change } }: SectionProps) {
  return (
    <EditableRows
      title="Notes"
      icon="notebook-pen"
      rows={values.notes}
      maxRows={MAX_ROWS}
      addLabel="Add note"
      createRow={blankNote}
      rowName="note"
      onChange={(notes) => change({ notes })}
    >
      {(_, { text }, number) => (
        <Field label={`Note ${number}`}>
          <textarea
            dir="auto"
            rows={4}
            required
            aria-label={`Contact note ${number}`}
            maxLength={65_536}
            {...text('note')}
          />
        </Field>
      )}
    </EditableRows>
  )
}
