// Unit tests read and write numbers and dates as most users do, whatever language the machine speaks.
Object.defineProperty(navigator, 'languages', { value: ['sr-Latn-RS'], configurable: true });
