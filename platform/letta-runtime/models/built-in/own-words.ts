import { withinElements } from '../../../../ground/marks/within-elements.ts'

/** A message without the files that are attached to it, and without what the runtime adds. */
export const ownWords = (text: string) =>
  ['system-reminder', 'attached-file'].reduce(
    (rest, name) =>
      withinElements(rest, `</${name}>`, closed =>
        closed.replace(new RegExp(`<${name}\\b[\\s\\S]*?</${name}>`, 'g'), ''),
      ),
    text.replace(/<attached-image name="[^"]*" \/>/g, ''),
  )
