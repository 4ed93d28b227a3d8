import type { TemplateContent } from '../../../shared/mail/templates.ts'
import { isolateNumbers } from '../../safe-html/isolate-numbers.tsx'
import { sanitizeComposerHtml } from '../composer-html.ts'
import '../editor/editor.css'

/** Shows the content of a template. Its links can't be clicked. */
export function TemplatePreview({ template }: { template: Pick<TemplateContent, 'subject' | 'body' | 'html'> }) {
  const { subject, body, html } = template
  return (
    <div inert className="template-content">
      {subject && <h4 dir="auto">{subject}</h4>}
      {html === undefined ? (
        <p dir="auto" className="template-text">
          {isolateNumbers(body)}
        </p>
      ) : (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: it is sanitized here
        <div className="rich-text" dangerouslySetInnerHTML={{ __html: sanitizeComposerHtml(html) }} />
      )}
    </div>
  )
}
