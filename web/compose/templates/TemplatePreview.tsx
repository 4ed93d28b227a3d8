import type { TemplateContent } from '../../../shared/mail/templates.ts'
import { isolateLines } from '../../safe-html/isolate-lines.tsx'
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
          {isolateLines(body)}
        </p>
      ) : (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: it is sanitized here
        <div className="rich-text" dangerouslySetInnerHTML={{ __html: sanitizeComposerHtml(html) }} />
      )}
    </div>
  )
}
