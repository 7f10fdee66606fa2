using System;
using System.Collections.Generic;
using System.Drawing;
using System.IO;
using System.Windows.Forms;

/// <summary>
/// Covers the time in which an update is being installed and no window of Velmora is open. The new version
/// deletes the marker file when it starts, and this window goes with it.
/// </summary>
static class VelmoraUpdateSplash
{
    static readonly Dictionary<string, string> texts = new Dictionary<string, string>
    {
        { "sr", "Velmora se ažurira i ponovo će se otvoriti." },
        { "en", "Velmora is being updated and will open again." },
        { "de", "Velmora wird aktualisiert und öffnet sich wieder." },
        { "sl", "Velmora se posodablja in se bo spet odprla." }
    };

    [STAThread]
    static void Main()
    {
        string marker = Environment.GetEnvironmentVariable("VELMORA_UPDATE_MARKER") ?? "";
        string language = (Environment.GetEnvironmentVariable("VELMORA_UPDATE_LOCALE") ?? "").Split('-')[0];
        // A failed installation leaves its marker behind.
        DateTime end = DateTime.UtcNow.AddMinutes(5);

        Application.EnableVisualStyles();
        Form window = new Form
        {
            Text = "Velmora",
            Font = SystemFonts.MessageBoxFont,
            ClientSize = new Size(420, 100),
            Padding = new Padding(24, 20, 24, 20),
            FormBorderStyle = FormBorderStyle.FixedDialog,
            MaximizeBox = false,
            MinimizeBox = false,
            StartPosition = FormStartPosition.CenterScreen
        };
        window.Controls.Add(new Label
        {
            Text = texts.ContainsKey(language) ? texts[language] : texts["sr"],
            Dock = DockStyle.Fill
        });
        window.Controls.Add(new ProgressBar { Style = ProgressBarStyle.Marquee, Dock = DockStyle.Bottom, Height = 12 });

        Timer watch = new Timer { Interval = 250, Enabled = true };
        watch.Tick += delegate { if (!File.Exists(marker) || DateTime.UtcNow > end) window.Close(); };
        Application.Run(window);
    }
}
