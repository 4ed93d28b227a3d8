/*
 * Shows the input step for a chosen template: one text field for each value the user has to
 * supply, a choice about the subject, and a live preview. The typed values live in the step owned
 * by the parent, so a keystroke goes up through onType and returns as a new step and a newly
 * computed result. Only the subject choice is local state. Submitting passes the filled content
 * and that choice to onInsert.
 */
import { useMemo, useState } from 'react'
import type { TemplateContent } from '../../../shared/mail/templates.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { TemplatePreview } from './TemplatePreview.tsx'
import { type FieldValues, fillTemplate, templateFields } from './template-fields.ts'
import type { TemplatesStep } from './use-templates.ts'

export type FilledTemplate = Pick<TemplateContent, 'subject' | 'body' | 'html'>

interface TemplateFillProps {
  formId: string
  step: FillStep
  builtIn: FieldValues
  filled: Result<FilledTemplate>
  /** Whether the message already has a subject. */
  hasSubject: boolean
  busy: boolean
  onType(values: FieldValues): void
  onInsert(filled: FilledTemplate, useSubject: boolean): void
}

type FillStep = Extract<TemplatesStep, { kind: 'fill' }>
/** A value, or why there is none. It is shown as a note instead of an error. */
type Result<T> = { value: T } | { error: string }

/**
 * The dialog calls this as well as passing the result down, because its main button also depends
 * on it. A field without a value makes fillTemplate throw, which ends up here as an error to show.
 */
export function filledTemplate({ template, values }: FillStep, builtIn: FieldValues): Result<FilledTemplate> {
  return resultOf(() => fillTemplate(template, builtIn, values))
}

export function TemplateFill(props: TemplateFillProps) {
  const { formId, step, builtIn, filled, hasSubject, busy, onType, onInsert } = props
  const { template, values } = step
  // This is only the starting value: a message that has a subject keeps it unless the user ticks
  // the box.
  const [useSubject, setUseSubject] = useState(!hasSubject && template.subject !== '')
  // A blank built-in value counts as missing and gets an input, for example the subject of a
  // message without one. Typed values are left out of the test, or an input would vanish at the
  // first character. If templateFields throws, no inputs appear and the note in the preview gives
  // the reason.
  const unfilled = useMemo(
    () => resultOf(() => templateFields(template).filter((name) => !builtIn[name]?.trim())),
    [template, builtIn],
  )
  return (
    <Form id={formId} onSubmit={() => 'value' in filled && onInsert(filled.value, useSubject)}>
      <h3 dir="auto">{template.title}</h3>
      {'value' in unfilled &&
        unfilled.value.map((name) => (
          <Field key={name} label={name.replaceAll('_', ' ')}>
            <input
              type="text"
              aria-label={`Template field ${name}`}
              maxLength={4000}
              disabled={busy}
              value={values[name] ?? ''}
              onChange={(event) => onType({ ...values, [name]: event.target.value })}
            />
          </Field>
        ))}
      {template.subject && (
        <CheckField
          label={`Use template subject${hasSubject ? ' (replaces the current subject)' : ''}`}
          disabled={busy}
          checked={useSubject}
          onChange={(event) => setUseSubject(event.target.checked)}
        />
      )}
      <section className="template-preview" aria-label="Filled template preview">
        {'value' in filled ? (
          <TemplatePreview template={{ ...filled.value, subject: useSubject ? filled.value.subject : '' }} />
        ) : (
          <p className="note">{filled.error}</p>
        )}
      </section>
      <p className="note">Inserted at your cursor. Existing message text and recipients stay in place.</p>
    </Form>
  )
}

/**
 * Catches only what is thrown while make runs, so make has to be synchronous.
 */
function resultOf<T>(make: () => T): Result<T> {
  try {
    return { value: make() }
  } catch (failure) {
    return { error: (failure as Error).message }
  }
}
