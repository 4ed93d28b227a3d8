/*
 * Declares props that carry the form state of one contact.
 */
import type { FormState } from '../../ui/use-form.ts'
import type { ContactForm } from './contact-form.ts'

export interface SectionProps {
  form: FormState<ContactForm>
}
