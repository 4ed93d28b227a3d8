/*
 * Builds mails in the style of shops and newsletters as a pair of HTML and plain text. The small
 * builders each return a Block holding both forms of one row, and mailPage wraps the rows in a
 * header, a hidden preview and a footer. Layout rests on tables, attributes and inline styles,
 * because many mail programs ignore much of CSS. Builders escape the words they are given, whereas
 * URLs, colors and the footer enter the markup unchanged.
 */
import { escapeHtml } from '../escape-html.ts'

/** The colors and the font of a sender's mail. */
export interface Look {
  /**
   * Also draws the thin line above the footer, so it should differ visibly from paper.
   */
  backdrop: string
  paper: string
  ink: string
  /**
   * Used for the footer text, which lies on paper.
   */
  quiet: string
  /**
   * Fills the heading band and the buttons, and colors links without a color of their own.
   */
  accent: string
  onAccent: string
  font: string
}

/** A row of the page, and its equivalent in the text version. */
export interface Block {
  /**
   * Must be exactly one td element, since mailPage puts a tr around it.
   */
  html: string
  text: string
}

interface Page {
  look: Look
  /** The preview in message lists. It is hidden on the page itself. */
  preview: string
  /** The host of the sender's images. */
  host: string
  /** The sender's name in the heading. */
  brand: string
  /**
   * Shown from top to bottom in this order, in both versions.
   */
  blocks: Block[]
  /**
   * Markup, not plain text: it is inserted without escaping, and the text version is derived from
   * it by removing the tags.
   */
  footer: string
}

/**
 * Creates a page like those of shops and newsletters: nested tables, 640 pixels wide, for old and new mail programs.
 */
export function mailPage({ look, preview, host, brand, blocks, footer }: Page): { html: string; text: string } {
  const { backdrop, paper, ink, quiet, accent, onAccent, font } = look
  // Colors appear both as bgcolor and as style for programs that honor only one of them. The mso
  // comments give Outlook a fixed table of 640 pixels, and the style block narrows the columns on
  // small screens. The 30 pairs of invisible characters after the preview fill up the line in
  // message lists, so that the words of the page do not follow it there.
  const html = `<!DOCTYPE html PUBLIC "-//W3C//DTD XHTML 1.0 Transitional//EN" "http://www.w3.org/TR/xhtml1/DTD/xhtml1-transitional.dtd">
<html xmlns="http://www.w3.org/1999/xhtml" lang="en">
<head>
<meta http-equiv="Content-Type" content="text/html; charset=utf-8" />
<meta name="viewport" content="width=device-width, initial-scale=1" />
<title>${escapeHtml(brand)}</title>
<style type="text/css">
body { margin: 0 !important; padding: 0 !important; width: 100% !important; -webkit-text-size-adjust: 100%; }
table { border-spacing: 0; border-collapse: collapse; }
img { border: 0; display: block; outline: none; text-decoration: none; }
a { color: ${accent}; }
.button a:hover { opacity: .85; }
@media only screen and (max-width: 640px) {
  .container { width: 100% !important; }
  .column { display: block !important; width: 100% !important; }
  .fluid { width: 100% !important; height: auto !important; }
}
</style>
<!--[if mso]><style>body, table, td { font-family: Arial, sans-serif !important; }</style><![endif]-->
</head>
<body bgcolor="${backdrop}" style="margin:0;padding:0;background-color:${backdrop};">
<div style="display:none;font-size:1px;line-height:1px;max-height:0;max-width:0;opacity:0;overflow:hidden;mso-hide:all;">${escapeHtml(preview)}${'&zwnj;&nbsp;'.repeat(30)}</div>
<table role="presentation" width="100%" cellpadding="0" cellspacing="0" border="0" bgcolor="${backdrop}"><tr><td align="center" style="padding:24px 0;">
<!--[if mso]><table role="presentation" width="640" align="center"><tr><td><![endif]-->
<table role="presentation" class="container" width="640" cellpadding="0" cellspacing="0" border="0" bgcolor="${paper}" style="width:640px;background-color:${paper};color:${ink};font-family:${font};font-size:16px;line-height:24px;">
<tr><td align="center" bgcolor="${accent}" style="padding:22px 32px;background-color:${accent};">
<a href="https://www.${host}/" style="text-decoration:none;color:${onAccent};"><img src="https://img.${host}/logo@2x.png" width="420" height="44" alt="${escapeHtml(brand)}" style="font:bold 26px/44px ${font};color:${onAccent};text-align:center;" /></a>
</td></tr>
${blocks.map((block) => `<tr>${block.html}</tr>`).join('\n')}
<tr><td style="padding:24px 40px 32px;border-top:1px solid ${backdrop};color:${quiet};font-size:12px;line-height:18px;text-align:center;">${footer}</td></tr>
</table>
<!--[if mso]></td></tr></table><![endif]-->
</td></tr></table>
<img src="https://track.${host}/open.gif?m=8f31c07a" width="1" height="1" alt="" />
</body>
</html>`
  // Line breaks must be converted before the remaining tags are stripped, or the lines would run
  // together. Only the spelling with a space and slash is recognized: "A<br />B<br /><a>Help</a>"
  // gives three lines, A, B and Help.
  const footerText = footer.replace(/<br \/>/g, '\n').replace(/<[^>]+>/g, '')
  // The preview is left out of the text version. "-- " with its trailing space is the customary
  // mark before a signature, and many programs set off what follows it.
  return { html, text: [brand, ...blocks.map((block) => block.text), '-- ', footerText].join('\n\n') }
}

/**
 * The line height follows the size, so 28 gives 36 pixels. Plain text has no font sizes, hence the
 * capitals there.
 */
export function heading(text: string, size = 28): Block {
  return {
    html: `<td style="padding:32px 40px 0;"><h1 style="margin:0;font-size:${size}px;line-height:${size + 8}px;font-weight:bold;">${escapeHtml(text)}</h1></td>`,
    text: text.toUpperCase(),
  }
}

/**
 * Each argument becomes a paragraph of its own within a single row.
 */
export function paragraph(...texts: string[]): Block {
  return {
    html: `<td style="padding:16px 40px 0;">${texts.map((text) => `<p style="margin:0 0 14px;">${escapeHtml(text)}</p>`).join('')}</td>`,
    text: texts.join('\n\n'),
  }
}

/**
 * The background and text colors matter while images are blocked: the alt text then stands in a
 * tinted area. The width is fixed at the full 640 pixels, so the height should suit the picture's
 * proportions.
 */
export function picture(url: string, alt: string, height = 320): Block {
  return {
    html: `<td style="padding:24px 0 0;"><img class="fluid" src="${url}" width="640" height="${height}" alt="${escapeHtml(alt)}" style="width:640px;max-width:100%;background-color:#e6e3dd;color:#6b675f;font-size:14px;" /></td>`,
    text: `[${alt}]`,
  }
}

/**
 * The color sits on the table cell and the padding on the link, which makes the whole area
 * clickable. The same url string is used in the href and in the text version.
 */
export function button(label: string, url: string, { accent, onAccent }: Look): Block {
  return {
    html: `<td align="center" style="padding:20px 40px 32px;"><table role="presentation" class="button" cellpadding="0" cellspacing="0" border="0"><tr><td align="center" bgcolor="${accent}" style="border-radius:6px;background-color:${accent};"><a href="${url}" target="_blank" style="display:inline-block;padding:13px 28px;color:${onAccent};font-weight:bold;text-decoration:none;">${escapeHtml(label)}</a></td></tr></table></td>`,
    text: `${label}: ${url}`,
  }
}

/** Up to three products next to each other, with an image, a name and a note. */
export function productRow(host: string, products: [name: string, note: string][]): Block {
  // Rounded down so that the columns do not exceed 560 pixels together. Three products get 186
  // each and two get 280; the images are 16 narrower, 170 and 264, for the 8 pixels of padding on
  // either side.
  const width = Math.floor(560 / products.length)
  const columns = products.map(
    ([name, note], index) =>
      `<td class="column" width="${width}" valign="top" style="width:${width}px;padding:0 8px 20px;text-align:center;font-size:14px;line-height:20px;"><img class="fluid" src="https://img.${host}/items/${index + 1}.jpg" width="${width - 16}" height="${width - 16}" alt="${escapeHtml(name)}" style="background-color:#eeebe5;" /><br /><strong>${escapeHtml(name)}</strong><br />${escapeHtml(note)}</td>`,
  )
  return {
    html: `<td style="padding:24px 32px 0;"><table role="presentation" width="100%" cellpadding="0" cellspacing="0" border="0"><tr>${columns.join('')}</tr></table></td>`,
    text: products.map(([name, note]) => `* ${name}: ${note}`).join('\n'),
  }
}

/** The rows of an order, a bill or an event program. */
export function itemTable(rows: [what: string, price: string][]): Block {
  // A row is set in bold only if its label is exactly "Total".
  const cells = rows.map(([what, price]) => {
    const style = `padding:11px 0;border-bottom:1px solid #dddddd;${what === 'Total' ? 'font-weight:bold;' : ''}`
    return `<tr><td style="${style}">${escapeHtml(what)}</td><td align="right" style="${style}white-space:nowrap;">${escapeHtml(price)}</td></tr>`
  })
  return {
    html: `<td style="padding:20px 40px;"><table width="100%" cellpadding="0" cellspacing="0" border="0" style="font-size:15px;">${cells.join('')}</table></td>`,
    text: rows.map(([what, price]) => `${what.padEnd(44)} ${price.padStart(10)}`).join('\n'),
  }
}

/** A large code or number. */
export function largeCode(text: string): Block {
  return {
    html: `<td align="center" style="padding:24px 40px;"><div style="display:inline-block;padding:14px 26px;border:1px solid #cccccc;border-radius:8px;font:bold 30px/38px 'Courier New',monospace;letter-spacing:6px;">${escapeHtml(text)}</div></td>`,
    text: `    ${text}`,
  }
}
