/** Why a companion couldn't be created, with what helps when it was the model. */
export function describeCreateError(message: string): string {
  if (!/unknown model/i.test(message)) return message
  const name = /unknown model:\s*(\S+)/i.exec(message)?.[1]
  return `${name ? `The model ${name}` : 'That model'} wasn't accepted when creating the agent. Leave the model on Default and pick it in the chat afterwards, or check its provider in Settings → Providers.`
}
