import { useMemo, useState } from 'react'
import type { MailTemplate, TemplateContent } from '../../../shared/templates.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import { Form } from '../../ui/Form.tsx'
import { TemplatePreview } from './TemplatePreview.tsx'
import { type FieldValues, fillTemplate, templateFields } from './template-fields.ts'

export type FilledTemplate = Pick<TemplateContent, 'subject' | 'body' | 'html'>

interface TemplateFillProps {
  formId: string
  template: MailTemplate
  builtIn: FieldValues
  /** The message has a subject already. */
  hasSubject: boolean
  busy: boolean
  onInsert(filled: FilledTemplate, useSubject: boolean): void
}

export function TemplateFill({ formId, template, builtIn, hasSubject, busy, onInsert }: TemplateFillProps) {
  const [values, setValues] = useState<FieldValues>({})
  const [useSubject, setUseSubject] = useState(!hasSubject && template.subject !== '')
  const missing = useMemo(
    () => attempt(() => templateFields(template).filter((name) => !builtIn[name]?.trim())),
    [template, builtIn],
  )
  const filled = useMemo(() => attempt(() => fillTemplate(template, builtIn, values)), [template, builtIn, values])
  return (
    <Form id={formId} onSubmit={() => 'value' in filled && onInsert(filled.value, useSubject)}>
      <h3>{template.title}</h3>
      {'value' in missing &&
        missing.value.map((name) => (
          <Field key={name} label={name.replaceAll('_', ' ')}>
            <input
              type="text"
              aria-label={`Template field ${name}`}
              maxLength={4000}
              disabled={busy}
              value={values[name] ?? ''}
              onChange={(event) => setValues({ ...values, [name]: event.target.value })}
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

/** Whether a template can be inserted as it stands is told beside it, not as an error. */
function attempt<T>(make: () => T): { value: T } | { error: string } {
  try {
    return { value: make() }
  } catch (failure) {
    return { error: (failure as Error).message }
  }
}
