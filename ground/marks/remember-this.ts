/** How “/remember” asks a companion. The built-in model, which knows few sentences, has to know this one. */
export const REMEMBER_THIS = 'Please remember this and save it to your memory:'
