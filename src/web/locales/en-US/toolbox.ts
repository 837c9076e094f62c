/**
 * Texts for the toolbox's empty state: a heading, a summary and three short feature lines under
 * `toolbox.empty`.
 */
export default {
  empty: {
    title: 'Choose a tool to get started',
    description: 'Manage login credentials, reusable commands, and AI Agent settings in one workspace.',
    feature1: 'Store and manage login credentials',
    feature2: 'Organize reusable command snippets',
    feature3: 'Configure AI Agent providers and models',
  },
};
